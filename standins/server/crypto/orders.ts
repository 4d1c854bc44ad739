import { tidy } from "./amounts";
import type { TradeFaultList } from "./faults";
import type { FuturesBook, FuturesFill, HoldSide } from "./futures-book";
import type { OrderRequest } from "./order-request";
import type { MarketKind, Touch } from "./pairs";
import { TradeRefusal } from "./refusal";
import type { SpotBook } from "./spot-book";

export interface Order extends OrderRequest {
  orderId: string;
  clientOid: string;
  size: number;
  filled: number;
  status: "live" | "partially_filled" | "filled" | "canceled";
  /** Why the exchange cancelled the order. Missing if the user cancelled it. */
  stornoGrund?: string;
  /** The time when the order was placed, in ms. */
  createdAt: number;
  /** True if the order gets no more fills, because a test has set the fault `fillShare`. */
  getsNoMoreFills?: boolean;
}

interface OrdersParts {
  futures: FuturesBook;
  spot: SpotBook;
  faults: TradeFaultList;
  touchOf(symbol: string): Touch;
  now(): number;
  /** Called when an open position has been enlarged. `factor` is the new size divided by the old one. */
  grown(symbol: string, holdSide: HoldSide, factor: number): void;
  /** Called after every change. */
  changed(what: "orders" | "positionen"): void;
}

/** All orders that the exchange has ever received, and the rules by which they are filled. */
export class Orders {
  readonly all: Order[] = [];
  private nextId = 1_340_200_001;

  constructor(private readonly parts: OrdersParts) {}

  place(request: OrderRequest, clientOid: string): Order {
    const { pair, side, price, postOnly } = request;
    const touch = this.parts.touchOf(pair.symbol);
    const taken = side === "buy" ? touch.ask : touch.bid;
    const size = request.size ?? floorTo((request.quoteSize ?? 0) / taken, pair.quantityPrecision);
    const crosses = price === undefined || (side === "buy" ? price >= taken : price <= taken);
    const fault = postOnly ? this.parts.faults.take("rejectPostOnly") : undefined;
    if (fault === "refuse")
      throw new TradeRefusal("exchange_error", 400, { message: "The post_only order would immediately match" });
    this.checkFunds(request, size, price ?? taken);

    const orderId = String(this.nextId++);
    const createdAt = this.parts.now();
    const order: Order = { ...request, orderId, clientOid, size, filled: 0, status: "live", createdAt };
    this.all.push(order);
    if (postOnly && (crosses || fault)) this.end(order, "post_only_cancel");
    else if (crosses) this.execute(order, taken, pair.takerFeeRate);
    if (price === undefined && isWaiting(order)) this.end(order);
    this.parts.changed("orders");
    return order;
  }

  cancel(orderId: string): Order {
    const { faults } = this.parts;
    const order = this.all.find((one) => one.orderId === orderId);
    const share = order && isWaiting(order) && faults.take("fillBeforeCancel");
    if (order && share) this.fill(order, share);
    if (!order || !isWaiting(order)) throw new TradeRefusal("exchange_error", 400, { message: "Order does not exist" });
    if (faults.take("keepOnCancel")) throw new TradeRefusal("exchange_unreachable", 502);
    this.end(order);
    this.parts.changed("orders");
    return order;
  }

  /** Fills the waiting orders whose price was reached. */
  match(): void {
    for (const order of this.open()) {
      const { side, price = 0, pair } = order;
      if (order.getsNoMoreFills) continue;
      const touch = this.parts.touchOf(pair.symbol);
      if (side === "buy" ? touch.ask <= price : touch.bid >= price) this.execute(order, price, pair.makerFeeRate);
    }
  }

  /** Fills a share of an order's remaining size, at the order's own price. */
  fill(order: Order, share = 1): void {
    const { price = 0, pair } = order;
    this.execute(order, price, pair.makerFeeRate, share);
  }

  open(market?: MarketKind, symbol?: string): Order[] {
    return this.all.filter(
      (order) =>
        isWaiting(order) && (!market || order.pair.market === market) && (!symbol || order.pair.symbol === symbol),
    );
  }

  /** Returns how much of a position can still be closed. The rest is reserved by waiting orders that close it. */
  closable(symbol: string, holdSide: HoldSide): number {
    const closing = this.closing(symbol, holdSide).reduce((sum, order) => sum + leftOf(order), 0);
    return tidy((this.parts.futures.position(symbol, holdSide)?.size ?? 0) - closing);
  }

  closing(symbol: string, holdSide: HoldSide): Order[] {
    return this.open("futures", symbol).filter(
      ({ position }) => position?.action === "close" && position.holdSide === holdSide,
    );
  }

  /** Returns how much of a coin is available for new orders. The rest is reserved by waiting orders. */
  freeCoins(coin: string): number {
    const held = this.open("spot").reduce((sum, order) => {
      if (order.side === "buy") return coin === "USDT" ? sum + leftOf(order) * (order.price ?? 0) : sum;
      return order.pair.coin === coin ? sum + leftOf(order) : sum;
    }, 0);
    return tidy(this.parts.spot.amountOf(coin) - held);
  }

  /** Returns the margin that is available for new futures positions. */
  freeMargin(): number {
    const held = this.open("futures").reduce((sum, order) => {
      const { position, pair, price = 0 } = order;
      if (position?.action !== "open") return sum;
      return sum + (leftOf(order) * price) / this.parts.futures.leverageOf(pair.symbol, position.holdSide);
    }, 0);
    return this.parts.futures.free() - held;
  }

  end(order: Order, stornoGrund?: string): void {
    order.status = "canceled";
    if (stornoGrund) order.stornoGrund = stornoGrund;
  }

  private checkFunds({ pair, side, position, quoteSize }: OrderRequest, size: number, price: number): void {
    const { symbol, coin, takerFeeRate } = pair;
    if (!position) {
      const free = side === "buy" ? this.freeCoins("USDT") : this.freeCoins(coin);
      if ((side === "buy" ? (quoteSize ?? size * price) : size) > free) throw new TradeRefusal("insufficient_balance");
    } else if (position.action === "close") {
      if (size > this.closable(symbol, position.holdSide))
        throw new TradeRefusal("exchange_error", 400, { message: "No position to close" });
    } else {
      if (size * price < pair.minTradeUsdt) throw new TradeRefusal("notional_too_small");
      const margin = (size * price) / this.parts.futures.leverageOf(symbol, position.holdSide);
      if (margin + size * price * takerFeeRate > this.freeMargin()) throw new TradeRefusal("insufficient_balance");
    }
  }

  private fillPosition(fill: FuturesFill): void {
    const { futures, grown } = this.parts;
    const { symbol, holdSide, action, size } = fill;
    const before = futures.position(symbol, holdSide)?.size ?? 0;
    futures.fill(fill);
    if (action === "open" && before > 0) grown(symbol, holdSide, (before + size) / before);
  }

  private execute(order: Order, price: number, feeRate: number, share = this.parts.faults.take("fillShare")): void {
    const { pair, side, position } = order;
    const size = share === undefined ? leftOf(order) : roundTo(leftOf(order) * share, pair.sizeStep);
    order.getsNoMoreFills = share !== undefined && share < 1;
    if (size <= 0) return;
    const fill = { symbol: pair.symbol, size, price, feeRate, at: this.parts.now() };
    if (position) this.fillPosition({ ...fill, ...position });
    else this.parts.spot.fill({ ...fill, coin: pair.coin, side });
    order.filled = tidy(order.filled + size);
    order.status = leftOf(order) > 0 ? "partially_filled" : "filled";
    this.parts.changed("positionen");
    this.parts.changed("orders");
  }
}

const leftOf = ({ size, filled }: Order) => tidy(size - filled);

export const isWaiting = ({ status }: Order) => status === "live" || status === "partially_filled";

const floorTo = (value: number, digits: number) => tidy(Math.floor(value * 10 ** digits) / 10 ** digits);
const roundTo = (value: number, step: number) => tidy(Math.round(value / step) * step);
