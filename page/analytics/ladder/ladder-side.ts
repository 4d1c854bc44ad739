import type { BookLevel } from "../../feeds/streams/books";

/** A price divided by the step can differ by this much from a whole number, because of rounding errors. */
const TOLERANCE = 1e-6;

interface Buckets {
  count: number;
  /** The price of each bucket, as a whole number of price steps. */
  at: Float64Array;
  volume: Float64Array;
  /** The sum of all volumes from the best price to each bucket, including the bucket itself. */
  total: Float64Array;
  /** When the volume of each bucket last grew, in ms by `steadyNow`. 0 means never. */
  grownAt: Float64Array;
}

const emptyBuckets = (size: number): Buckets => ({
  count: 0,
  at: new Float64Array(size),
  volume: new Float64Array(size),
  total: new Float64Array(size),
  grownAt: new Float64Array(size),
});

/**
 * One side of an order book, grouped by price step, with the best price first. Two sets of arrays are used in turn, so
 * that an update allocates no memory.
 */
export class LadderSide {
  private _now = emptyBuckets(0);
  private _before = emptyBuckets(0);

  constructor(private readonly _side: "ask" | "bid") {}

  get buckets(): Readonly<Buckets> {
    return this._now;
  }

  /** Removes all buckets. The next buckets then have nothing to be compared with, so none is marked as grown. */
  clear(): void {
    this._now.count = 0;
  }

  /**
   * Groups levels by price step. The best price must come first. Asks are rounded up and bids down, so that no price
   * looks better than it is.
   */
  take(levels: readonly BookLevel[], step: number, now: number): void {
    [this._now, this._before] = [this._before, this._now];
    if (this._now.at.length < levels.length) this._now = emptyBuckets(2 * levels.length);
    const { at, volume, total } = this._now;
    let last = -1;
    let sum = 0;
    for (const level of levels) {
      const steps = level.price / step;
      const index = this._side === "ask" ? Math.ceil(steps - TOLERANCE) : Math.floor(steps + TOLERANCE);
      if (last < 0 || at[last] !== index) {
        last++;
        at[last] = index;
        volume[last] = 0;
      }
      sum += level.volume;
      volume[last] = (volume[last] as number) + level.volume;
      total[last] = sum;
    }
    this._now.count = last + 1;
    this._markGrown(now);
  }

  /**
   * Marks the buckets whose volume has grown since the last update. Old and new buckets are in the same order, so one
   * pass is enough to compare them.
   */
  private _markGrown(now: number): void {
    const { count, at, volume, grownAt } = this._now;
    const before = this._before;
    const away = this._side === "ask" ? 1 : -1;
    let other = 0;
    for (let index = 0; index < count; index++) {
      const place = away * (at[index] as number);
      while (other < before.count && away * (before.at[other] as number) < place) other++;
      const isKnown = other < before.count && away * (before.at[other] as number) === place;
      const isGrown = isKnown && (volume[index] as number) > (before.volume[other] as number) + 1e-12;
      grownAt[index] = isGrown ? now : isKnown ? (before.grownAt[other] as number) : 0;
    }
  }
}
