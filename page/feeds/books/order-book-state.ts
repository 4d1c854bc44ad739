import type { DepthDiff, DepthLevel, DepthSnapshot } from "./depth-records";

/** Maps each price to the quantity there. */
export type PriceMap = Map<number, number>;

const FULL_BOOK_PENDING_CAP = 20_000;

/** An order book that is built from a snapshot and the numbered changes (diffs) after it. Detects a missing diff. */
export class OrderBookState {
  private readonly _bids: PriceMap = new Map();
  private readonly _asks: PriceMap = new Map();
  private _lastUpdateId = 0;
  private _isSynced = false;
  /** The diffs that wait for a snapshot. */
  private _pending: DepthDiff[] = [];

  isSynced = (): boolean => this._isSynced;
  getLastUpdateId = (): number => this._lastUpdateId;
  /** Returns the map itself, which changes later. A copy of thousands of levels every second would be slow. */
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

  /**
   * Returns the middle between the best bid and the best ask. If one side is empty, returns the best price of the other
   * side. Null if both are empty.
   */
  mid(): number | null {
    const [bid, ask] = [this.bestBid(), this.bestAsk()];
    return bid === null || ask === null ? (bid ?? ask) : (bid + ask) / 2;
  }

  /** Returns true if the best bid isn't below the best ask, which proves that the book contains an outdated level. */
  isCrossed(): boolean {
    const [bid, ask] = [this.bestBid(), this.bestAsk()];
    return bid !== null && ask !== null && bid >= ask;
  }

  /** Call when diffs may have been missed. Keeps the levels, because a snapshot replaces only those in its range. */
  markUnsynced(): void {
    this._isSynced = false;
    this._pending = [];
  }

  /**
   * Removes all levels. Call before a snapshot of the whole book, because levels that are missing in the snapshot no
   * longer exist.
   */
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

  /** Applies a snapshot and the diffs that waited for it. Returns false if a diff between them is missing. */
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
   * Removes the levels that a snapshot replaces. Levels beyond the snapshot's price range stay, except asks below the
   * range and bids above it: the price has passed them, so they no longer exist.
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
    // `U - 1` is the number of the update that must come directly before this diff. If that update was applied last,
    // always apply the diff, even if `u` is lower than `U`: after maintenance, an exchange may count from a lower
    // number.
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
