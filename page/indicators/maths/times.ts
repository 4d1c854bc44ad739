import { aheadOfNames, utcOfBarTime } from "../../chart/bar-time";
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

/** The bars of a study by their periods. */
export interface Periods {
  /** Whether a new period begins with the bar; the first bar always begins one. */
  begins(at: number): boolean;
  /** When the first bar's period began, by the bars' clock, if that was before the bar; else null. */
  cutFrom: number | null;
  /** Whether the newest period, and so many before it, are there from their beginning. */
  hasWhole(before: number): boolean;
}

export function periodsOf(study: Study, period: Period): Periods {
  const { barsAhead = 0, timeframe = "" } = study.context ?? {};
  const utcOf = periodClock(barsAhead, timeframe);
  const startOf = ({ time }: { time: number }) => periodStart(utcOf(time), period);
  const start = study.column((at) => startOf(study.bars[at] ?? { time: 0 }));
  const { bars } = study;
  const [first] = bars;
  const missing = first ? utcOf(first.time) - startOf(first) : 0;
  const isCut = first !== undefined && missing >= medianBarSpacing(bars);
  return {
    begins: (at) => start(at) !== start(at - 1),
    cutFrom: isCut ? first.time - missing : null,
    hasWhole(before) {
      let newest = bars.at(-1);
      for (let count = 0; newest && count < before; count++) {
        const from = startOf(newest);
        newest = bars.findLast((bar) => startOf(bar) < from);
      }
      return newest !== undefined && first !== undefined && (!isCut || startOf(newest) > startOf(first));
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
