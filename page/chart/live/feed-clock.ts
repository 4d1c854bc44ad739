import { currentBarStart, timeframeSeconds } from "../../state/timeframes";
import type { Candle } from "../../state/types";

const HOUR = 3600;
const MAX_OFFSET = 14 * HOUR;

/**
 * By how many whole hours (in seconds) an account's bar times run ahead of UTC; null when the newest bar does not tell,
 * as on a closed market. All times in seconds.
 */
export function detectFeedHourOffset(
  bars: readonly Pick<Candle, "time">[],
  barLength: number,
  now: number,
): number | null {
  const newest = bars.at(-1);
  if (!newest || barLength > 900) return null;
  const ahead = newest.time - Math.floor(now / barLength) * barLength;
  const offset = Math.round(ahead / HOUR) * HOUR;
  const age = offset - ahead;
  return Math.abs(offset) <= MAX_OFFSET && age >= 0 && age <= barLength ? offset : null;
}

/**
 * Says when a live price begins a new bar. Accounts stamp their bars by their own clock, and only the offset of that
 * clock tells a running bar from one that ended before a pause.
 */
export class FeedClock {
  /** Against UTC, in seconds; null while unknown. */
  offset: number | null = null;
  private _nextBoundary = 0;

  constructor(private readonly _timeframe: string) {}

  /** The time of the bar that a price belongs to now, when it is a newer one than the last. */
  newBarTime(lastTime: number, now: number): number | null {
    const length = timeframeSeconds(this._timeframe);
    if (length <= HOUR) {
      const time = this._newBarByPhase(lastTime, now, length);
      if (this.offset === null) return time;
    }
    return this.offset === null ? null : currentBarStart(lastTime, this._timeframe, now + this.offset);
  }

  /**
   * Within an hour the bars of every account begin at the same instants, whatever its offset, so the local clock tells
   * when one ends. It can't tell how old the last one was at the start.
   */
  private _newBarByPhase(lastTime: number, now: number, length: number): number | null {
    const phase = lastTime % length;
    if (this._nextBoundary === 0) this._nextBoundary = (Math.floor((now - phase) / length) + 1) * length + phase;
    if (now < this._nextBoundary) return null;
    const skipped = (1 + Math.floor((now - this._nextBoundary) / length)) * length;
    this._nextBoundary += skipped;
    return lastTime + skipped;
  }
}
