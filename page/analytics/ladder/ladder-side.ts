import type { BookLevel } from "../../feeds/streams/books";

/** Prices in steps are whole numbers, but for the last digits of the division. No market's step is so small a part of one. */
const TOLERANCE = 1e-6;

interface Buckets {
  count: number;
  /** Its price, in steps. */
  at: Float64Array;
  volume: Float64Array;
  /** From the best price up to and with this bucket. */
  total: Float64Array;
  /** When it last held more than before; 0 for never. */
  grownAt: Float64Array;
}

const emptyBuckets = (size: number): Buckets => ({
  count: 0,
  at: new Float64Array(size),
  volume: new Float64Array(size),
  total: new Float64Array(size),
  grownAt: new Float64Array(size),
});

/** One side of a book in steps of prices, the best first. Two sets of buckets take turns, so that nothing is made anew. */
export class LadderSide {
  private _now = emptyBuckets(0);
  private _before = emptyBuckets(0);

  constructor(private readonly _side: "ask" | "bid") {}

  get buckets(): Readonly<Buckets> {
    return this._now;
  }

  /** What the book held before is forgotten: nothing counts as grown. */
  clear(): void {
    this._now.count = 0;
  }

  /** `levels` come best first. Asks round up and bids down: no step makes a price better than it is. */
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

  /** Both lists go away from the price, so one pass finds each bucket's former self. */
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
