import { aheadOfNames, utcOfBarTime } from "../../chart/use-bars-ahead";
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

/** Whether a new period begins with the bar; the first bar always begins one. */
export function periodStarts(study: Study, period: Period): (at: number) => boolean {
  const { barsAhead = 0, timeframe = "" } = study.context ?? {};
  const utcOf = periodClock(barsAhead, timeframe);
  const start = study.column((at) => periodStart(utcOf(study.bars[at]?.time ?? 0), period));
  return (at) => start(at) !== start(at - 1);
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
