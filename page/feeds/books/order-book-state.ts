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

  /** For an exchange that tells of no more levels than its whole book has: what that one lacks is gone. */
  clear(): void {
    this._bids.clear();
    this._asks.clear();
  }

  handleDiff(diff: DepthDiff): "buffered" | "dropped" | "gap" | "applied" {
    if (!this._isSynced) {
      this._wait(diff);
      return "buffered";
    }
    const outcome = this._follow(diff);
    if (outcome === "gap") {
      this._isSynced = false;
      this._pending = [diff];
    }
    return outcome;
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
    this._isSynced = waiting.every((diff) => this._follow(diff) !== "gap");
    return this._isSynced;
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

  private _follow({ U, u, b, a }: DepthDiff): "dropped" | "gap" | "applied" {
    // The next one is taken whatever its last number: after maintenance an exchange may count from a lower one.
    if (U !== this._lastUpdateId + 1) {
      if (u <= this._lastUpdateId) return "dropped";
      if (U > this._lastUpdateId + 1) return "gap";
    }
    applyLevels(this._bids, b);
    applyLevels(this._asks, a);
    this._lastUpdateId = u;
    return "applied";
  }
}

function applyLevels(book: PriceMap, levels: readonly DepthLevel[]): void {
  for (const [price, quantity] of levels) {
    if (quantity > 0) book.set(price, quantity);
    else book.delete(price);
  }
}
