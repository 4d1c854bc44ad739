import type { DepthDiff, DepthLevel, DepthSnapshot } from "./depth-records";

/** Price to quantity in coins. */
export type PriceMap = Map<number, number>;

const FULL_BOOK_PENDING_CAP = 20_000;

/** A whole order book, kept from a snapshot and the numbered diffs after it. A missing diff is noticed. */
export class OrderBookState {
  private readonly _bids: PriceMap = new Map();
  private readonly _asks: PriceMap = new Map();
  private _lastUpdateId = 0;
  private _isSynced = false;
  /** Diffs that wait for a snapshot, oldest first. */
  private _pending: DepthDiff[] = [];

  isSynced = (): boolean => this._isSynced;
  getLastUpdateId = (): number => this._lastUpdateId;
  /** Live, like the asks: copying thousands of levels every second would cost more than keeping them. */
  getBids = (): ReadonlyMap<number, number> => this._bids;
  getAsks = (): ReadonlyMap<number, number> => this._asks;
  levelCount = (): number => this._bids.size + this._asks.size;

  bestBid(): number | null {
    let best = Number.NEGATIVE_INFINITY;
    for (const price of this._bids.keys()) if (price > best) best = price;
    return this._bids.size > 0 ? best : null;
  }

  bestAsk(): number | null {
    let best = Number.POSITIVE_INFINITY;
    for (const price of this._asks.keys()) if (price < best) best = price;
    return this._asks.size > 0 ? best : null;
  }

  /** Between the best prices, or the best price of the only side; null for an empty book. */
  mid(): number | null {
    const [bid, ask] = [this.bestBid(), this.bestAsk()];
    return bid === null || ask === null ? (bid ?? ask) : (bid + ask) / 2;
  }

  /** No market trades like that: some level is no longer there. */
  isCrossed(): boolean {
    const [bid, ask] = [this.bestBid(), this.bestAsk()];
    return bid !== null && ask !== null && bid >= ask;
  }

  /** The levels stay: the next snapshot replaces those within its reach. */
  markUnsynced(): void {
    this._isSynced = false;
    this._pending = [];
  }

  handleDiff(diff: DepthDiff): "buffered" | "dropped" | "gap" | "applied" {
    if (!this._isSynced) {
      this._wait(diff);
      return "buffered";
    }
    if (diff.u <= this._lastUpdateId) return "dropped";
    if (diff.U > this._lastUpdateId + 1) {
      this._isSynced = false;
      this._pending = [diff];
      return "gap";
    }
    this._apply(diff);
    return "applied";
  }

  /** Answers whether the waiting diffs join on to it, so that the book is whole. */
  applySnapshot({ lastUpdateId, bids, asks }: DepthSnapshot): boolean {
    this._clearReachOf(bids, asks);
    applyLevels(this._bids, bids);
    applyLevels(this._asks, asks);
    this._lastUpdateId = lastUpdateId;
    const waiting = this._pending.sort((first, second) => first.U - second.U);
    this._pending = [];
    this._isSynced = false;
    for (const diff of waiting) {
      if (diff.u <= this._lastUpdateId) continue;
      if (diff.U > this._lastUpdateId + 1) return false;
      this._apply(diff);
    }
    this._isSynced = true;
    return true;
  }

  /**
   * Takes out what a snapshot knows better. Far walls beyond its reach stay, but where the price has moved on, what lies
   * behind it can only be old: asks below the whole snapshot and bids above it.
   */
  private _clearReachOf(bids: readonly DepthLevel[], asks: readonly DepthLevel[]): void {
    let low = Number.POSITIVE_INFINITY;
    let high = Number.NEGATIVE_INFINITY;
    for (const side of [bids, asks])
      for (const [price] of side) {
        if (price < low) low = price;
        if (price > high) high = price;
      }
    const hasBothSides = bids.length > 0 && asks.length > 0;
    for (const price of this._bids.keys())
      if (price >= low && (price <= high || hasBothSides)) this._bids.delete(price);
    for (const price of this._asks.keys())
      if (price <= high && (price >= low || hasBothSides)) this._asks.delete(price);
  }

  private _wait(diff: DepthDiff): void {
    this._pending.push(diff);
    if (this._pending.length > FULL_BOOK_PENDING_CAP) this._pending.shift();
  }

  private _apply({ u, b, a }: DepthDiff): void {
    applyLevels(this._bids, b);
    applyLevels(this._asks, a);
    this._lastUpdateId = u;
  }
}

function applyLevels(book: PriceMap, levels: readonly DepthLevel[]): void {
  for (const [price, quantity] of levels) {
    if (quantity > 0) book.set(price, quantity);
    else book.delete(price);
  }
}
