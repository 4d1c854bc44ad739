import { currentBarStart, timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";

const MINUTE = 60;
const HOUR = 3600;
export const MAX_OFFSET = 14 * HOUR;

type Bars = readonly Pick<Candle, "time">[];

/**
 * By how many whole hours (in seconds) an account's bar times run ahead of UTC; null when the newest bar does not tell,
 * as on a closed market. All times in seconds.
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
 * Says to which bar a live price belongs. Accounts stamp their bars by their own clock, and only the offset of that
 * clock tells a running bar from one that ended before a pause.
 */
export class FeedClock {
  /** Against UTC, in seconds; null while unknown. */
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

  /** Learns from bars that the account has just answered. */
  read(bars: Bars, barLength: number, now: number): void {
    if (barLength === MINUTE) this.offset = detectFeedHourOffset(bars, barLength, now) ?? this.offset;
  }

  /** The time of the bar that a price belongs to now: that of the newest bar, or a later one. Null when nobody knows. */
  barTime(newest: number, now: number): number | null {
    if (this.offset !== null) return currentBarStart(newest, this._timeframe, now + this.offset) ?? newest;
    return this.length <= HOUR ? this._barByPhase(newest, now) : newest;
  }

  /**
   * Within an hour the bars of every account begin at the same instants, whatever its offset, so the local clock tells
   * when one ends. It can't tell how old a bar is that others brought, and takes it for the running one.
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
 * The clock of an account whose bridge runs on another machine. The server keeps finished bars of it, which some
 * terminal lent at some time. None of them ends in the future, so the clock runs ahead by so much at least; and when the
 * newest minute has moved on between two looks, it has only just ended, which tells the very hour.
 */
export class LentClock extends FeedClock {
  private _newestMinute = 0;
  private _lookedAt = 0;
  private _isSure: boolean;

  /** The offset where another chart has been sure of it already: to be sure takes minutes. */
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
    // The clock of this machine may be a minute slow.
    const least = Math.ceil((newest + barLength - MINUTE - now) / HOUR) * HOUR;
    if (barLength === MINUTE) {
      const isSoon = now - this._lookedAt < SOON;
      const hasMoved = newest > this._newestMinute && isSoon;
      // Meanwhile the account's clock may have been changed: another look, soon after, tells.
      if (!isSoon && this._lookedAt > 0) this._isSure = false;
      this._newestMinute = newest;
      this._lookedAt = now;
      if (hasMoved && Math.abs(least) <= MAX_OFFSET) {
        this.offset = least;
        this._isSure = true;
      }
    }
    // Hardly any account runs behind UTC. Being wrong by an hour or two would put longer bars at false places.
    if (!this._isSure && this.length <= HOUR) this.offset = Math.max(this.offset ?? 0, least);
  }

  override barTime(newest: number, now: number): number | null {
    // The newest bar has ended, so it can't stand in for the one that runs.
    return this.offset === null ? null : super.barTime(newest, now);
  }
}
