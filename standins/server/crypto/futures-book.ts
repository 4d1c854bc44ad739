import { cents, rounded, tidy } from "./amounts";
import { TradeRefusal } from "./refusal";

export type HoldSide = "long" | "short";
export type MarginMode = "isolated" | "crossed";

/** A fill that opened or enlarged a position. Sizes that were closed since are subtracted. */
export interface Entry {
  id: string;
  zeitMs: number;
  preis: number;
  menge: number;
  gebuehr: number;
}

export interface FuturesPosition {
  symbol: string;
  holdSide: HoldSide;
  /** The size in coins. */
  size: number;
  openPriceAvg: number;
  /** The profit of the closed parts, without fees and funding. */
  achieved: number;
  fees: number;
  /** The sum of the funding payments. Positive if the user received money. */
  funding: number;
  entries: Entry[];
  /** The time when the position was opened, in ms. */
  cTime: number;
}

export interface FuturesFill {
  symbol: string;
  holdSide: HoldSide;
  action: "open" | "close";
  size: number;
  price: number;
  feeRate: number;
  /** The time of the fill, in ms. */
  at: number;
}

/** The margin mode and leverage that the user has set for a pair. */
export interface Terms {
  marginMode: MarginMode;
  leverage: { long: number; short: number; cross: number };
}

const MAINTENANCE = 0.004;
const FUNDING_RATE = 0.0001;
const FUNDING_MS = 8 * 3_600_000;
const TAKER_FEE = 0.0006;

/** The positions and the balance of a futures account. A pair can have a long and a short position at the same time. */
export class FuturesBook {
  readonly positions: FuturesPosition[] = [];
  private readonly terms = new Map<string, Terms>();
  private nextEntry = 1;
  private funded: number;

  constructor(
    /** The balance without unrealised profits. Includes the margin of isolated positions. */
    public wallet: number,
    private readonly markOf: (symbol: string) => number,
    since: number,
  ) {
    this.funded = since;
  }

  fill(fill: FuturesFill): void {
    const { symbol, holdSide, size, price, feeRate, at } = fill;
    const fee = size * price * feeRate;
    let position = this.position(symbol, holdSide);
    if (fill.action === "open") {
      if (!position) {
        position = {
          symbol,
          holdSide,
          size: 0,
          openPriceAvg: 0,
          achieved: 0,
          fees: 0,
          funding: 0,
          entries: [],
          cTime: at,
        };
        this.positions.push(position);
      }
      const total = tidy(position.size + size);
      position.openPriceAvg = (position.openPriceAvg * position.size + price * size) / total;
      position.size = total;
      position.entries.push({ id: `e${this.nextEntry++}`, zeitMs: at, preis: price, menge: size, gebuehr: tidy(fee) });
    } else {
      if (!position || size > position.size) throw new Error("Closes more than there is");
      const result = directionOf(holdSide) * (price - position.openPriceAvg) * size;
      position.achieved += result;
      this.wallet += result;
      position.size = tidy(position.size - size);
      position.entries = withoutNewest(position.entries, size);
      if (position.size === 0) this.forget(position);
    }
    position.fees += fee;
    this.wallet -= fee;
  }

  /** Books the funding payments since the last call. Long positions pay short ones every eight hours. */
  fund(now: number): void {
    const times = Math.floor(now / FUNDING_MS) - Math.floor(this.funded / FUNDING_MS);
    this.funded = now;
    if (times <= 0) return;
    for (const position of this.positions) {
      const { symbol, holdSide, size } = position;
      const received = -directionOf(holdSide) * size * this.markOf(symbol) * FUNDING_RATE * times;
      position.funding += received;
      this.wallet += received;
    }
  }

  /** Removes the positions whose margin no longer covers their losses, and returns these positions. */
  liquidate(): FuturesPosition[] {
    const isolated = this.positions.filter((position) => {
      const price = this.liquidationPrice(position);
      const distance = directionOf(position.holdSide) * (this.markOf(position.symbol) - price);
      return !this.isCrossed(position) && price > 0 && distance <= 0;
    });
    for (const position of isolated) {
      this.wallet -= this.marginOf(position);
      this.forget(position);
    }
    const crossed = this.positions.filter((position) => this.isCrossed(position));
    if (crossed.length === 0 || this.crossReserve(crossed) > 0) return isolated;
    const result = sum(crossed, (position) => this.resultOf(position));
    this.wallet = this.isolatedMargin() + Math.max(0, this.wallet - this.isolatedMargin() + result);
    for (const position of crossed) this.forget(position);
    return [...isolated, ...crossed];
  }

  position(symbol: string, holdSide: HoldSide): FuturesPosition | undefined {
    return this.positions.find((position) => position.symbol === symbol && position.holdSide === holdSide);
  }

  termsOf(symbol: string): Terms {
    let terms = this.terms.get(symbol);
    if (!terms) {
      terms = { marginMode: "isolated", leverage: { long: 10, short: 10, cross: 10 } };
      this.terms.set(symbol, terms);
    }
    return terms;
  }

  /** Sets the margin mode and leverage of a pair. With `preserve`, only the margin mode changes. */
  setTerms(symbol: string, marginMode: MarginMode, leverage: number, preserve: boolean): Terms {
    const terms = this.termsOf(symbol);
    const { long, short, cross } = terms.leverage;
    const isOpen = this.positions.some((position) => position.symbol === symbol);
    if (marginMode !== terms.marginMode && isOpen)
      throw new TradeRefusal("exchange_error", 400, { reason: "position_open" });
    if (preserve && marginMode === "crossed" && terms.marginMode === "isolated" && long !== short)
      throw new TradeRefusal("exchange_error", 400, { reason: "hedge_leverage_mismatch" });
    const kept = terms.marginMode === "crossed" ? cross : long;
    const next = preserve ? kept : leverage;
    this.terms.set(symbol, {
      marginMode,
      leverage: preserve && marginMode === terms.marginMode ? terms.leverage : { long: next, short: next, cross: next },
    });
    if (this.free() >= 0) return this.termsOf(symbol);
    this.terms.set(symbol, terms);
    throw new TradeRefusal("insufficient_balance");
  }

  leverageOf(symbol: string, holdSide: HoldSide): number {
    const { marginMode, leverage } = this.termsOf(symbol);
    return marginMode === "crossed" ? leverage.cross : leverage[holdSide];
  }

  /**
   * Returns the margin that is available for new positions. Negative if the open positions need more than the balance.
   */
  free(): number {
    const crossed = this.positions.filter((position) => this.isCrossed(position));
    const losses = Math.min(
      0,
      sum(crossed, (position) => this.resultOf(position)),
    );
    return this.wallet + losses - sum(this.positions, (position) => this.marginOf(position));
  }

  unrealized(): number {
    return sum(this.positions, (position) => this.resultOf(position));
  }

  /** Returns the position as the server sends it. `closable` is the size that isn't reserved by waiting orders. */
  record(position: FuturesPosition, closable: number) {
    const { symbol, holdSide, size, openPriceAvg, achieved, fees, funding, cTime } = position;
    const direction = directionOf(holdSide);
    const stillToEarn = fees - funding - achieved;
    const liquidationPrice = this.liquidationPrice(position);
    return {
      symbol,
      holdSide,
      size,
      available: closable,
      openPriceAvg: rounded(openPriceAvg, 8),
      markPrice: this.markOf(symbol),
      leverage: this.leverageOf(symbol, holdSide),
      // The server names the mode "crossed" or "cross" here.
      marginMode: this.isCrossed(position) ? "cross" : "isolated",
      marginSize: cents(this.marginOf(position)),
      unrealizedPL: cents(this.resultOf(position)),
      achievedProfits: cents(achieved),
      totalFee: cents(funding),
      deductedFee: cents(fees),
      ...(liquidationPrice > 0 ? { liquidationPrice: rounded(liquidationPrice, 8) } : {}),
      breakEvenPrice: rounded(
        (size * openPriceAvg + direction * stillToEarn) / (size * (1 - direction * TAKER_FEE)),
        8,
      ),
      cTime: String(cTime),
    };
  }

  /** Returns the price at which the position is liquidated, or 0 if there is no such price. */
  liquidationPrice(position: FuturesPosition): number {
    const { symbol, holdSide, openPriceAvg } = position;
    if (!this.isCrossed(position)) {
      const share = 1 / this.leverageOf(symbol, holdSide) - MAINTENANCE;
      return Math.max(0, openPriceAvg * (1 - directionOf(holdSide) * share));
    }
    // For a crossed position, include both sides of the pair and assume that the prices of all other pairs stay the
    // same.
    const pair = this.positions.filter((other) => other.symbol === symbol);
    const others = this.positions.filter((other) => other.symbol !== symbol && this.isCrossed(other));
    const paid = sum(pair, (one) => directionOf(one.holdSide) * one.size * one.openPriceAvg);
    const net = sum(pair, (one) => directionOf(one.holdSide) * one.size);
    const price = (paid - this.crossReserve(others)) / (net - MAINTENANCE * sum(pair, ({ size }) => size));
    return Number.isFinite(price) && price > 0 ? price : 0;
  }

  private forget(position: FuturesPosition): void {
    this.positions.splice(this.positions.indexOf(position), 1);
  }

  private isCrossed = ({ symbol }: FuturesPosition) => this.termsOf(symbol).marginMode === "crossed";

  private marginOf = ({ symbol, holdSide, size, openPriceAvg }: FuturesPosition) =>
    (size * openPriceAvg) / this.leverageOf(symbol, holdSide);

  private resultOf = ({ symbol, holdSide, size, openPriceAvg }: FuturesPosition) =>
    directionOf(holdSide) * (this.markOf(symbol) - openPriceAvg) * size;

  private isolatedMargin(): number {
    const isolated = this.positions.filter((position) => !this.isCrossed(position));
    return sum(isolated, (position) => this.marginOf(position));
  }

  /**
   * Returns the money that all crossed positions share, plus the profits and minus the losses and the maintenance
   * margin of the given positions.
   */
  private crossReserve(crossed: FuturesPosition[]): number {
    const spared = sum(
      crossed,
      (position) => this.resultOf(position) - MAINTENANCE * position.size * this.markOf(position.symbol),
    );
    return this.wallet - this.isolatedMargin() + spared;
  }
}

const directionOf = (side: HoldSide) => (side === "long" ? 1 : -1);

const sum = <Item>(items: Item[], amount: (item: Item) => number) =>
  items.reduce((total, item) => total + amount(item), 0);

/** Subtracts the closed size from the entries, beginning with the newest. */
function withoutNewest(entries: Entry[], closed: number): Entry[] {
  const kept = [...entries];
  let left = closed;
  while (left > 0) {
    const newest = kept.pop();
    if (!newest) break;
    const rest = tidy(newest.menge - left);
    left = tidy(left - newest.menge);
    if (rest > 0) kept.push({ ...newest, menge: rest, gebuehr: tidy((newest.gebuehr * rest) / newest.menge) });
  }
  return kept;
}
