import type { BarsAhead } from "../../state/accounts/account-clock";
import { TIMEFRAME_SECONDS, timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { barTimeOf, utcOfBarTime } from "../bar-time";

const { M15, H1, W1: WEEK } = TIMEFRAME_SECONDS;

/** So many that the two holidays at the turn of the year, which fall on one weekday, are outvoted. */
const WEEKS = 5;

type Bars = readonly Pick<Candle, "time">[];

/** Whose bars tell when a market rests, the best first; none where a bar is as long as a week. */
export function tellingTimeframes(timeframe: string): string[] {
  const seconds = timeframeSeconds(timeframe);
  if (seconds >= WEEK) return [];
  return seconds < M15 ? ["M15", "H1"] : [timeframe];
}

export const tellingCount = (timeframe: string): number => (WEEKS * WEEK) / timeframeSeconds(timeframe) + 1;

const weeksIn = (bars: Bars): number => Math.floor(((bars.at(-1)?.time ?? 0) - (bars[0]?.time ?? 0)) / WEEK);

export const tellsWeek = (bars: Bars): boolean => weeksIn(bars) > 0;

/** When a market trades, as its last weeks tell. All times are those of its account's bars. */
export class TradingWeek {
  /** Null for a market that never rests, and while there is less than a week of bars. */
  static of(bars: Bars, timeframe: string, ahead: BarsAhead): TradingWeek | null {
    const part = Math.max(timeframeSeconds(timeframe), M15);
    // Markets rest when New York does. Longer bars begin by the clock of their account, and hide an hour.
    const week = new TradingWeek(part, part > H1 ? "newYorkClose" : ahead);
    week._learn(bars);
    return week._whole > 0 && week._whole < WEEK ? week : null;
  }

  /** For how many seconds was traded since the week began, at the begin of each of its parts. */
  private readonly _before: number[] = [0];
  private _whole = 0;

  private constructor(
    private readonly _part: number,
    private readonly _ahead: BarsAhead,
  ) {}

  trades(time: number): boolean {
    const part = this._partOf(this._marketTime(time));
    return this._before[part] !== this._before[part + 1];
  }

  /** For how many seconds the market trades from one time to another. */
  tradedBetween(from: number, to: number): number {
    return this._tradedUntil(to) - this._tradedUntil(from);
  }

  /** When it will have traded for so many seconds more: at the end of a rest, never within. */
  timeAfter(from: number, seconds: number): number {
    let before = from;
    let after = from + (Math.floor(seconds / this._whole) + 2) * WEEK;
    while (after - before > 1) {
      const middle = Math.floor((before + after) / 2);
      if (this.tradedBetween(from, middle) <= seconds) before = middle;
      else after = middle;
    }
    return before;
  }

  private _learn(bars: Bars): void {
    const newest = bars.at(-1)?.time ?? 0;
    const told = Math.min(WEEKS, weeksIn(bars));
    if (told === 0) return;
    // An even number could be divided, as after a change of clocks.
    const weeks = told % 2 === 0 ? told - 1 : told;
    const votes = new Array<number>(WEEK / this._part).fill(0);
    let last = Number.NaN;
    for (const { time } of bars) {
      const part = this._partOf(this._marketTime(time));
      if (time > newest - weeks * WEEK && part !== last) votes[part] = (votes[part] ?? 0) + 1;
      last = part;
    }
    for (const count of votes) {
      if (2 * count > weeks) this._whole += this._part;
      this._before.push(this._whole);
    }
  }

  private _tradedUntil(time: number): number {
    const at = this._marketTime(time);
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
