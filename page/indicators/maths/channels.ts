import { ema, sma, wilderAverage } from "../../feeds/maths/averages";
import type { Column, Study } from "../../feeds/maths/study";
import { highest, lowest, windowSum } from "../../feeds/maths/windows";

export interface Channel {
  upper: Column;
  middle: Column;
  lower: Column;
}

export function bollinger(study: Study, source: Column, period: number, factor: number): Channel {
  const middle = sma(study, source, period);
  const deviation = study.column((at) => {
    const mean = middle(at);
    if (Number.isNaN(mean)) return mean;
    return Math.sqrt(windowSum((index) => ((source(index) || 0) - mean) ** 2, at, period) / period);
  });
  return around(middle, deviation, factor);
}

export function donchian(study: Study, period: number): Channel {
  const upper = highest(study, study.high, period);
  const lower = lowest(study, study.low, period);
  return { upper, middle: (at) => (upper(at) + lower(at)) / 2, lower };
}

export const keltner = (study: Study, emaPeriod: number, atrPeriod: number, factor: number): Channel =>
  around(ema(study, study.close, emaPeriod), atr(study, atrPeriod), factor);

/** Average true range: the usual height of a bar, including the gap from the bar before. */
export const atr = (study: Study, period: number): Column => wilderAverage(study, trueRange(study), period);

/** Returns the height of each bar, including the gap from the close before. The first bar has no such gap. */
export function trueRange({ high, low, close }: Study): Column {
  return (at) => {
    const range = high(at) - low(at);
    if (at === 0) return range || 0;
    const before = close(at - 1);
    return Math.max(range, Math.abs(high(at) - before), Math.abs(low(at) - before)) || 0;
  };
}

const around = (middle: Column, distance: Column, factor: number): Channel => ({
  upper: (at) => middle(at) + factor * distance(at),
  middle,
  lower: (at) => middle(at) - factor * distance(at),
});
