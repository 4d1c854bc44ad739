import { aheadOfNames, barTimeOf, utcOfBarTime } from "../../chart/bar-time";
import type { Study } from "../../feeds/maths/study";
import type { BarsAhead } from "../../state/accounts/account-clock";
import type { Candle } from "../../state/types";

type Times = readonly Pick<Candle, "time">[];

export type Period = "tag" | "woche" | "monat" | "jahr";

const DAY = 86_400;

/** The start in UTC of the period that holds the time, in seconds. Weeks begin on Monday. */
export function periodStart(time: number, period: Period): number {
  const day = Math.floor(time / DAY);
  if (period === "tag") return day * DAY;
  // The epoch began on a Thursday.
  if (period === "woche") return (day - ((day + 3) % 7)) * DAY;
  const date = new Date(time * 1000);
  return Date.UTC(date.getUTCFullYear(), period === "monat" ? date.getUTCMonth() : 0, 1) / 1000;
}

/** The clock by which the bars' periods are told: those of a day and longer are named by their date already. */
export function periodClock(barsAhead: BarsAhead | null, timeframe: string): (time: number) => number {
  const ahead = aheadOfNames(barsAhead, timeframe);
  return (time) => utcOfBarTime(time, ahead);
}

/** When the period that holds a bar began, by the bars' clock. */
export function periodBegin(time: number, period: Period, barsAhead: BarsAhead | null, timeframe: string): number {
  const ahead = aheadOfNames(barsAhead, timeframe);
  return barTimeOf(periodStart(utcOfBarTime(time, ahead), period), ahead);
}

/** The bars of a study by their periods. */
export interface Periods {
  /** Whether a new period begins with the bar; the first bar always begins one. */
  begins(at: number): boolean;
  /** When the first bar's period began, by the bars' clock, if that was before the bar; else null. */
  cutFrom: number | null;
  /** When the newest period began, or the one so many before it. */
  begin(before?: number): number;
}

export function periodsOf(study: Study, period: Period): Periods {
  const { barsAhead = 0, timeframe = "" } = study.context ?? {};
  const utcOf = periodClock(barsAhead, timeframe);
  const start = study.column((at) => periodStart(utcOf(study.bars[at]?.time ?? 0), period));
  const beginOf = ({ time }: { time: number }) => periodBegin(time, period, barsAhead, timeframe);
  const [first] = study.bars;
  return {
    begins: (at) => start(at) !== start(at - 1),
    cutFrom: first && beginOf(first) < first.time ? beginOf(first) : null,
    begin(before = 0) {
      const newest = study.bars.at(-1);
      let begin = newest ? beginOf(newest) : Number.POSITIVE_INFINITY;
      for (let count = 0; newest && count < before; count++) {
        const earlier = study.bars.findLast(({ time }) => time < begin);
        // Nobody knows yet when there was trade before.
        if (!earlier) return begin - 1;
        begin = beginOf(earlier);
      }
      return begin;
    },
  };
}

const RECENT_BARS = 50;

/** Seconds from one bar to the next, unmoved by weekends and gaps. */
export function medianBarSpacing(bars: Times): number {
  const steps: number[] = [];
  for (let at = Math.max(1, bars.length - RECENT_BARS); at < bars.length; at++) {
    const step = (bars[at]?.time ?? 0) - (bars[at - 1]?.time ?? 0);
    if (step > 0) steps.push(step);
  }
  steps.sort((a, b) => a - b);
  return steps[Math.floor(steps.length / 2)] ?? 60;
}
