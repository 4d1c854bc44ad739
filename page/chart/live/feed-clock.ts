import { currentBarStart, timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";

const MINUTE = 60;
const HOUR = 3600;
export const MAX_OFFSET = 14 * HOUR;

type Bars = readonly Pick<Candle, "time">[];

/**
 * Returns how far an account's bar times are ahead of UTC, in seconds. This is always a whole number of hours. Returns
 * null if the newest bar doesn't show it, for example because the market is closed. `barLength` and `now` are in
 * seconds.
 */
export function detectFeedHourOffset(bars: Bars, barLength: number, now: number): number | null {
  const newest = bars.at(-1);
  if (!newest || barLength > 900) return null;
  const ahead = newest.time - Math.floor(now / barLength) * barLength;
  const offset = Math.round(ahead / HOUR) * HOUR;
  const age = offset - ahead;
  return Math.abs(offset) <= MAX_OFFSET && age >= 0 && age <= barLength ? offset : null;
}

/**
 * Finds the bar that a live price belongs to. Bar times are by the account's own clock, not in UTC. So after a pause
 * without prices, the difference between the two (`offset`) is needed to tell whether the newest bar is still running.
 */
export class FeedClock {
  /** How far the account's clock is ahead of UTC, in seconds. Null while this is unknown. */
  offset: number | null = null;
  protected readonly length: number;
  private _nextBoundary = 0;
  private _lastTime = 0;

  constructor(private readonly _timeframe: string) {
    this.length = timeframeSeconds(_timeframe);
  }

  get isSure(): boolean {
    return this.offset !== null;
  }

  /** Calculates `offset` from the bars that the account has just sent. Bars of other timeframes than M1 are ignored. */
  read(bars: Bars, barLength: number, now: number): void {
    if (barLength === MINUTE) this.offset = detectFeedHourOffset(bars, barLength, now) ?? this.offset;
  }

  /**
   * Returns the start of the bar that a price belongs to if it arrives now. `newest` is the start of the newest bar.
   * Returns null if it isn't known which bar that is.
   */
  barTime(newest: number, now: number): number | null {
    if (this.offset !== null) return currentBarStart(newest, this._timeframe, now + this.offset) ?? newest;
    return this.length <= HOUR ? this._barByPhase(newest, now) : newest;
  }

  /**
   * Returns the start of the running bar while it is unknown how far the account's clock is ahead of UTC. The
   * difference is a whole number of hours. So bars of up to one hour begin at the same minutes on both clocks, and it
   * is known when the next bar begins. Until then, the newest loaded bar counts as the running one. It may be old, but
   * this can't be detected without the difference.
   */
  private _barByPhase(newest: number, now: number): number {
    const { length } = this;
    if (newest !== this._lastTime) {
      const phase = newest % length;
      this._nextBoundary = (Math.floor((now - phase) / length) + 1) * length + phase;
      this._lastTime = newest;
    }
    if (now >= this._nextBoundary) {
      const passed = (1 + Math.floor((now - this._nextBoundary) / length)) * length;
      this._nextBoundary += passed;
      this._lastTime += passed;
    }
    return this._lastTime;
  }
}

const SOON = 10 * MINUTE;

/**
 * The clock of an account whose bridge runs on another computer. `offset` is calculated from the account's bars on the
 * server, which are all finished, and may be old. A finished bar can't end in the future. So if the newest bar seems to
 * end two hours after the current UTC time, the account's clock is at least two hours ahead of UTC. If this bar is an
 * M1 bar that the server didn't have at the last read, it has just ended, so the clock is exactly two hours ahead.
 */
export class RemoteClock extends FeedClock {
  private _newestMinute = 0;
  private _lookedAt = 0;
  private _isSure: boolean;

  /**
   * `known` is how many seconds the account's clock is ahead of UTC, if another chart has already found this out.
   * Without `known`, this takes minutes.
   */
  constructor(timeframe: string, known: number | null = null) {
    super(timeframe);
    this.offset = known;
    this._isSure = known !== null;
  }

  override get isSure(): boolean {
    return this._isSure;
  }

  override read(bars: Bars, barLength: number, now: number): void {
    const newest = bars.at(-1)?.time;
    if (newest === undefined) return;
    // The server has only finished bars. So if the newest one seems to end in the future, the account's clock is ahead
    // of UTC by at least this difference, rounded up to whole hours. Subtract a minute, because this computer's clock
    // may be up to a minute slow.
    const least = Math.ceil((newest + barLength - MINUTE - now) / HOUR) * HOUR;
    if (barLength === MINUTE) {
      const isSoon = now - this._lookedAt < SOON;
      const hasMoved = newest > this._newestMinute && isSoon;
      // If the bars were last read long ago, the account's clock may have changed since. Then the offset isn't sure
      // until the next read.
      if (!isSoon && this._lookedAt > 0) this._isSure = false;
      this._newestMinute = newest;
      this._lookedAt = now;
      if (hasMoved && Math.abs(least) <= MAX_OFFSET) {
        this.offset = least;
        this._isSure = true;
      }
    }
    // While the offset isn't sure, use the smallest possible one, but at least 0, because hardly any account's clock is
    // behind UTC. Bars of up to an hour then begin at the right moment, because the error is a whole number of hours.
    // Longer bars would begin too early or too late, so don't guess an offset for them.
    if (!this._isSure && this.length <= HOUR) this.offset = Math.max(this.offset ?? 0, least);
  }

  override barTime(newest: number, now: number): number | null {
    // Without the offset, it is unknown which bar the price belongs to. The price doesn't belong to the newest bar,
    // because the server has only finished bars.
    return this.offset === null ? null : super.barTime(newest, now);
  }
}
