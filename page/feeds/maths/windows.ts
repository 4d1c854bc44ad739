import type { Column, Study } from "./study";

/** An average over N bars needs N bars for its newest value. Load this many times N, so that a line is visible. */
export const WINDOW_REACH = 2;

/** Returns the sum of the `period` values up to `at`. A running sum would be faster, but collects rounding errors. */
export function windowSum(source: Column, at: number, period: number): number {
  let sum = 0;
  for (let index = at - period + 1; index <= at; index++) sum += source(index);
  return sum;
}

export const highest = (study: Study, source: Column, period: number): Column => peak(study, source, period, 1);

export const lowest = (study: Study, source: Column, period: number): Column => peak(study, source, period, -1);

/**
 * Returns for each bar the highest or lowest value of the last `period` bars. Remembers which bar had this value, so
 * that all `period` bars are searched only after that bar is no longer among them.
 */
function peak(study: Study, source: Column, period: number, sign: 1 | -1): Column {
  study.reachBack(WINDOW_REACH * period);
  const place = study.column((at, own) => {
    const before = own(at - 1);
    if (before > at - period) return sign * source(at) >= sign * source(before) ? at : before;
    let best = Number.NaN;
    let top = Number.NEGATIVE_INFINITY;
    for (let index = Math.max(0, at - period + 1); index <= at; index++) {
      const height = sign * source(index);
      if (height < top || Number.isNaN(height)) continue;
      best = index;
      top = height;
    }
    return best;
  });
  return (at) => (at >= period - 1 ? source(place(at)) : Number.NaN);
}
