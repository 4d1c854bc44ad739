import type { BarsAhead } from "../../state/accounts/account-clock";
import { TIMEFRAME_SECONDS, timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { barTimeOf, utcOfBarTime } from "../bar-time";

const { D1: DAY, W1: WEEK } = TIMEFRAME_SECONDS;

/**
 * How many weeks of bars to read. Christmas and New Year's Day are on the same weekday, and the market is closed on
 * both. So of five weeks, three still show that the market usually trades on this weekday.
 */
const WEEKS = 5;

/** The timeframes whose bars can show when a market is closed, the most exact first. */
export const TELLING_TIMEFRAMES = ["M15", "H1"];

export const tellingCount = (timeframe: string): number => (WEEKS * WEEK) / timeframeSeconds(timeframe) + 1;

/** Holidays of this many past years are taken into account, too, because drawings can begin in the previous year. */
const YEARS_BACK = 1;

type Bars = readonly Pick<Candle, "time">[];

/**
 * The weekly trading hours of a market, calculated from the bars of the last weeks. Markets open and close by New
 * York's clock, whatever clock the account has. All methods take and return times by the clock of the account's bars.
 */
export class TradingWeek {
  /** The hours of most markets: from Monday to Friday. Use them while a market's own hours are unknown. */
  static readonly usual = new TradingWeek(
    Array.from({ length: 5 * 24 }, (_, hour) => ({ time: Date.UTC(2024, 0, 1, hour) / 1000 })),
    TIMEFRAME_SECONDS.H1,
    "newYorkClose",
  );

  /** Returns the hours that a chart's own bars show, or the usual hours if the bars can't show any. */
  static ofChart(bars: Bars, timeframe: string, ahead: BarsAhead): TradingWeek {
    const canTell = timeframeSeconds(timeframe) < DAY;
    return (canTell ? TradingWeek.of(bars, timeframe, ahead) : null) ?? TradingWeek.usual;
  }

  /** Returns null if the bars cover less than a week. */
  static of(bars: Bars, timeframe: string, ahead: BarsAhead): TradingWeek | null {
    const newest = bars.at(-1)?.time ?? 0;
    const weeks = Math.min(WEEKS, Math.floor((newest - (bars[0]?.time ?? 0)) / WEEK));
    const countedBars = bars.filter(({ time }) => time > newest - weeks * WEEK);
    return weeks > 0 ? new TradingWeek(countedBars, timeframeSeconds(timeframe), ahead) : null;
  }

  /**
   * For each part of the week (a part is as long as a bar): the trading time from the start of the week to this part,
   * in seconds. The last entry is for the end of the week.
   */
  private readonly _before: number[] = [0];
  private readonly _whole: number;
  /** Holidays are taken into account from this year on. */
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
    // The market trades in a part of the week if this part has at least half as many bars as the part with the most
    // bars. Don't compare with the number of weeks, because an account's history can lack whole weeks.
    const most = Math.max(...votes);
    let whole = 0;
    for (const count of votes) {
      if (2 * count >= most) whole += _part;
      this._before.push(whole);
    }
    this._whole = whole;
    this._year = yearOf(bars.at(-1)?.time ?? 0) - YEARS_BACK;
  }

  /** Returns for how many seconds the market trades between two times. */
  tradedBetween(from: number, to: number): number {
    return this._tradedUntil(to) - this._tradedUntil(from);
  }

  /**
   * Returns the time at which the market has traded for this many seconds since `from`. Negative seconds lead to an
   * earlier time. If the market is closed at that time, returns the time at which it opens again.
   */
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
    // In a market that never closes, all time is trading time, even on holidays.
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

function yearOf(time: number): number {
  return new Date(time * 1000).getUTCFullYear();
}
