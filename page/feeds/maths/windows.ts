import type { Column, Study } from "./study";

/** In periods: a line is more than its newest point. */
export const WINDOW_REACH = 2;

/** Over the `period` bars that end with this one. Summed anew each time, so that equal entries leave no rounding behind. */
export function windowSum(source: Column, at: number, period: number): number {
  let sum = 0;
  for (let index = at - period + 1; index <= at; index++) sum += source(index);
  return sum;
}

export const highest = (study: Study, source: Column, period: number): Column => peak(study, source, period, 1);

export const lowest = (study: Study, source: Column, period: number): Column => peak(study, source, period, -1);

/** Remembers where the peak of each window was: the window is only searched when the last peak has left it. */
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
