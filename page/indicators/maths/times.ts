import { aheadOfNames, barTimeOf, utcOfBarTime } from "../../chart/bar-time";
import type { Study } from "../../feeds/maths/study";
import type { BarsAhead } from "../../state/accounts/account-clock";
import type { Candle } from "../../state/types";

type Times = readonly Pick<Candle, "time">[];

export type Period = "tag" | "woche" | "monat" | "jahr";

const DAY = 86_400;

/** Returns the start of the period that contains `time`, in UTC seconds. Weeks begin on Monday. */
export function periodStart(time: number, period: Period): number {
  const day = Math.floor(time / DAY);
  if (period === "tag") return day * DAY;
  // Day 0 (1970-01-01) was a Thursday, so add 3 to count the days since Monday.
  if (period === "woche") return (day - ((day + 3) % 7)) * DAY;
  const date = new Date(time * 1000);
  return Date.UTC(date.getUTCFullYear(), period === "monat" ? date.getUTCMonth() : 0, 1) / 1000;
}

/** Returns a function that converts a bar's time to UTC. The time of a daily or longer bar is already its UTC date. */
function periodClock(barsAhead: BarsAhead | null, timeframe: string): (time: number) => number {
  const ahead = aheadOfNames(barsAhead, timeframe);
  return (time) => utcOfBarTime(time, ahead);
}

/**
 * Returns the start of the period that contains a bar's time. Both times are in the time zone of the chart's bars,
 * which may not be UTC.
 */
function periodBegin(time: number, period: Period, barsAhead: BarsAhead | null, timeframe: string): number {
  const ahead = aheadOfNames(barsAhead, timeframe);
  return barTimeOf(periodStart(utcOfBarTime(time, ahead), period), ahead);
}

/** How the bars of a study are divided into periods, such as days. */
export interface Periods {
  /** Returns true if a new period begins at this bar. The first bar always counts as a beginning. */
  begins(at: number): boolean;
  /**
   * If the bars begin in the middle of a period: when that period began, in the same time zone as the times of the
   * bars. Null if the first bar is the beginning of its period.
   */
  cutFrom: number | null;
  /** Returns the start of the newest period, or of an earlier period. `before` is how many periods to go back. */
  begin(before?: number): number;
  /** Returns the start of the period that contains `time`. Both are in the same time zone as the times of the bars. */
  beginOf(time: number): number;
}

/** `midnight` says when a day begins: at midnight UTC, or at midnight by the clock of the account with the bars. */
export function periodsOf(study: Study, period: Period, midnight: "utc" | "account" = "utc"): Periods {
  const { barsAhead = 0, timeframe = "" } = study.context ?? {};
  const ahead = midnight === "utc" ? barsAhead : 0;
  const utcOf = periodClock(ahead, timeframe);
  const start = study.column((at) => periodStart(utcOf(study.bars[at]?.time ?? 0), period));
  const beginOf = (time: number) => periodBegin(time, period, ahead, timeframe);
  const [first] = study.bars;
  return {
    beginOf,
    begins: (at) => start(at) !== start(at - 1),
    cutFrom: first && beginOf(first.time) < first.time ? beginOf(first.time) : null,
    begin(before = 0) {
      const newest = study.bars.at(-1);
      let begin = newest ? beginOf(newest.time) : Number.POSITIVE_INFINITY;
      for (let count = 0; newest && count < before; count++) {
        const earlier = study.bars.findLast(({ time }) => time < begin);
        // If the bars don't reach back that far, return a time before them, so that the caller loads older candles.
        if (!earlier) return begin - 1;
        begin = beginOf(earlier.time);
      }
      return begin;
    },
  };
}

const RECENT_BARS = 50;

/** Returns the usual number of seconds between two bars. The median ignores weekends and other gaps. */
export function medianBarSpacing(bars: Times): number {
  const steps: number[] = [];
  for (let at = Math.max(1, bars.length - RECENT_BARS); at < bars.length; at++) {
    const step = (bars[at]?.time ?? 0) - (bars[at - 1]?.time ?? 0);
    if (step > 0) steps.push(step);
  }
  steps.sort((a, b) => a - b);
  return steps[Math.floor(steps.length / 2)] ?? 60;
}
