import type { PriceProcess } from "../../market";
import type { Clock } from "../../types";
import { cents } from "./amounts";
import type { TradeFaultList } from "./faults";
import { FuturesBook, type MarginMode } from "./futures-book";
import { MakerRuns } from "./maker-runs";
import { readOrder } from "./order-request";
import { type Order, Orders } from "./orders";
import { type Pair, pairOf, touchOf } from "./pairs";
import { Plans } from "./plans";
import { TradeRefusal } from "./refusal";
import { SpotBook } from "./spot-book";

export type AccountNews = "positionen" | "orders";

interface AccountParts {
  market: PriceProcess;
  clock: Clock;
  faults: TradeFaultList;
  /** Returns true if the stops and targets of this pair are enlarged together with the position. */
  followsSize(symbol: string): boolean;
  tell(news: AccountNews): void;
}

type Body = Record<string, unknown>;

/** One user's account at one exchange. Its data is correct as of the last call of `settle`. */
export class ExchangeAccount {
  readonly futures: FuturesBook;
  readonly spot: SpotBook;
  readonly orders: Orders;
  readonly plans: Plans;
  readonly runs: MakerRuns;

  constructor(private readonly parts: AccountParts) {
    const { market, clock, faults } = parts;
    const touch = (symbol: string) => touchOf(market, symbol);
    this.futures = new FuturesBook(12_500, (symbol) => market.quote(symbol)?.last ?? 0, clock.now());
    this.spot = new SpotBook(10_000);
    this.orders = new Orders({
      futures: this.futures,
      spot: this.spot,
      faults,
      touchOf: touch,
      now: clock.now,
      grown: (symbol, holdSide, factor) => {
        if (parts.followsSize(symbol)) this.plans.grow(symbol, holdSide, factor);
      },
      changed: parts.tell,
    });
    this.plans = new Plans({
      orders: this.orders,
      positionOf: (symbol, holdSide) => this.futures.position(symbol, holdSide),
      touchOf: touch,
      futuresPair: this.futuresPair,
      changed: () => parts.tell("orders"),
    });
    this.runs = new MakerRuns({ orders: this.orders, touchOf: touch, futuresPair: this.futuresPair, now: clock.now });
  }

  /**
   * Executes everything that is due at the current time and price: funding, liquidations, stops and orders. Also moves
   * the orders that follow the price.
   */
  settle(): void {
    this.futures.fund(this.parts.clock.now());
    for (const { symbol, holdSide } of this.futures.liquidate()) {
      for (const order of this.orders.closing(symbol, holdSide)) this.orders.end(order);
      this.parts.tell("positionen");
    }
    this.plans.trigger();
    this.orders.match();
    this.runs.step();
  }

  order(body: Body, clientOid: string): Order {
    return this.orders.place(
      readOrder(body, (symbol, kind) => pairOf(this.parts.market, symbol, kind)),
      clientOid,
    );
  }

  setLeverage({ symbol, leverage, marginMode, preserve_leverage, leverage_acknowledged }: Body) {
    const pair = this.futuresPair(symbol);
    if (leverage_acknowledged !== true) throw new TradeRefusal("leverage_not_acknowledged");
    const mode = marginMode === "crossed" || marginMode === "isolated" ? marginMode : undefined;
    if (!mode) throw new TradeRefusal("invalid_body");
    const wanted = Number(leverage);
    if (!Number.isInteger(wanted) || wanted < 1 || wanted > pair.maxLeverage)
      throw new TradeRefusal("leverage_out_of_range");
    return this.futures.setTerms(pair.symbol, mode, wanted, preserve_leverage === true);
  }

  positionRecords() {
    return this.futures.positions.map((position) => ({
      ...this.futures.record(position, this.orders.closable(position.symbol, position.holdSide)),
      // 0 means that there is none.
      stopLoss: this.plans.exitOf(position, "loss") ?? 0,
      takeProfit: this.plans.exitOf(position, "profit") ?? 0,
    }));
  }

  assets() {
    const priceOf = (coin: string) => (coin === "USDT" ? 1 : (this.parts.market.quote(`${coin}USDT`)?.last ?? 0));
    return Array.from(this.spot.coins, ([coin, amount]) => ({
      coin,
      available: this.orders.freeCoins(coin),
      valueUsdt: cents(amount * priceOf(coin)),
    }));
  }

  /** Returns the key figures of the futures account. */
  figures() {
    const guthabenUsdt = cents(this.futures.wallet);
    const unrealizedPL = cents(this.futures.unrealized());
    const isCrossed = ({ symbol }: { symbol: string }) => this.futures.termsOf(symbol).marginMode === "crossed";
    const marginMode: MarginMode = this.futures.positions.some(isCrossed) ? "crossed" : "isolated";
    return {
      guthabenUsdt,
      equityUsdt: cents(guthabenUsdt + unrealizedPL),
      unrealizedPL,
      maxOpenUsdt: Math.max(0, cents(this.orders.freeMargin())),
      marginMode,
    };
  }

  private readonly futuresPair = (symbol: unknown): Pair => {
    const pair = pairOf(this.parts.market, String(symbol), "futures");
    if (!pair) throw new TradeRefusal("unknown_symbol");
    return pair;
  };
}
