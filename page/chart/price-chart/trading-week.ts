import type { BarsAhead } from "../../state/accounts/account-clock";
import { TIMEFRAME_SECONDS, timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { barTimeOf, utcOfBarTime } from "../bar-time";

const { D1: DAY, W1: WEEK } = TIMEFRAME_SECONDS;

/** So many that the two holidays at the turn of the year, which fall on one weekday, are outvoted. */
const WEEKS = 5;

/** Whose bars tell when a market rests, the best first. */
export const TELLING_TIMEFRAMES = ["M15", "H1"];

export const tellingCount = (timeframe: string): number => (WEEKS * WEEK) / timeframeSeconds(timeframe) + 1;

/** Lines of some months, or of last winter, are drawn on. */
const YEARS_BACK = 1;

type Bars = readonly Pick<Candle, "time">[];

/**
 * When a market trades, as its last weeks tell. Markets rest when New York does, whatever the clock of their account. All
 * times are those of the account's bars.
 */
export class TradingWeek {
  /** Null for less than a week of bars. */
  static of(bars: Bars, timeframe: string, ahead: BarsAhead): TradingWeek | null {
    const newest = bars.at(-1)?.time ?? 0;
    const weeks = Math.min(WEEKS, Math.floor((newest - (bars[0]?.time ?? 0)) / WEEK));
    const told = bars.filter(({ time }) => time > newest - weeks * WEEK);
    return weeks > 0 ? new TradingWeek(told, timeframeSeconds(timeframe), ahead) : null;
  }

  /** For how many seconds was traded since the week began, at the begin of each of its parts and at its end. */
  private readonly _before: number[] = [0];
  private readonly _whole: number;
  /** Holidays count from here on. */
  private readonly _year: number;

  private constructor(
    bars: Bars,
    private readonly _part: number,
    private readonly _ahead: BarsAhead,
  ) {
    const votes = new Array<number>(WEEK / _part).fill(0);
    for (const { time } of bars) {
      const part = this._partOf(this._marketTime(time));
      votes[part] = (votes[part] ?? 0) + 1;
    }
    // Whole weeks can be missing in an account's history.
    const most = Math.max(...votes);
    let whole = 0;
    for (const count of votes) {
      if (2 * count >= most) whole += _part;
      this._before.push(whole);
    }
    this._whole = whole;
    this._year = yearOf(bars.at(-1)?.time ?? 0) - YEARS_BACK;
  }

  /** For how many seconds the market trades from one time to another. */
  tradedBetween(from: number, to: number): number {
    return this._tradedUntil(to) - this._tradedUntil(from);
  }

  /** When it will have traded for so many seconds more, or had for so many less: at the end of a rest, never within. */
  timeAfter(from: number, seconds: number): number {
    const isAfter = (time: number) => this.tradedBetween(from, time) > seconds;
    let length = WEEK;
    while (isAfter(from - length) || !isAfter(from + length)) length *= 2;
    let [before, after] = [from - length, from + length];
    while (after - before > 1) {
      const middle = Math.floor((before + after) / 2);
      if (isAfter(middle)) after = middle;
      else before = middle;
    }
    return before;
  }

  private _tradedUntil(time: number): number {
    // Coins trade at Christmas, too, and while the clocks change.
    if (this._whole === WEEK) return time;
    const at = this._marketTime(time);
    let traded = this._tradedInWeeks(at);
    for (let year = this._year; year <= yearOf(at); year++) {
      for (const day of [Date.UTC(year, 0, 1) / 1000, Date.UTC(year, 11, 25) / 1000])
        if (day < at) traded -= this._tradedInWeeks(Math.min(at, day + DAY)) - this._tradedInWeeks(day);
    }
    return traded;
  }

  private _tradedInWeeks(at: number): number {
    const part = this._partOf(at);
    const before = this._before[part] ?? 0;
    const within = this._before[part + 1] === before ? 0 : at % this._part;
    return Math.floor(at / WEEK) * this._whole + before + within;
  }

  private _partOf(at: number): number {
    return Math.floor((at % WEEK) / this._part);
  }

  private _marketTime(time: number): number {
    return this._ahead === "newYorkClose" ? time : barTimeOf(utcOfBarTime(time, this._ahead), "newYorkClose");
  }
}

const yearOf = (time: number): number => new Date(time * 1000).getUTCFullYear();
