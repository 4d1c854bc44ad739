import { type Column, NONE, type Study } from "./study";
import { WINDOW_REACH, windowSum } from "./windows";

/** After this many periods, the first value of an average no longer has a visible effect. */
const EMA_REACH = 5;
const WILDER_REACH = 8;

/**
 * The functions below calculate averages. All of them except Wilder's average count a missing value as 0.
 *
 * The parameter `place` returns for each bar how many bars ago the average began. By default, an average begins at the
 * chart's first bar. Pass the result of `sinceFirstValue` to begin at the first bar that has a value.
 */

export function sma(study: Study, source: Column, period: number, place: Column = sinceFirstBar): Column {
  if (!(period >= 1)) return NONE;
  study.reachBack(WINDOW_REACH * period);
  const sum = study.column(
    (at, own) => (own(at - 1) || 0) + (source(at) || 0) - (at >= period ? source(at - period) || 0 : 0),
  );
  return (at) => (place(at) >= period - 1 ? sum(at) / period : Number.NaN);
}

/** The exponential average. Its first value is the simple average of the first `period` entries. */
export function ema(study: Study, source: Column, period: number, place: Column = sinceFirstBar): Column {
  if (!(period >= 1)) return NONE;
  study.reachBack(EMA_REACH * period);
  const entry: Column = (at) => source(at) || 0;
  return study.column((at, own) => {
    const here = place(at);
    if (here === period - 1) return windowSum(entry, at, period) / period;
    return here >= period ? nextEma(own(at - 1), entry(at), period) : Number.NaN;
  });
}

export function nextEma(last: number, entry: number, period: number): number {
  const weight = 2 / (period + 1);
  return entry * weight + last * (1 - weight);
}

const sinceFirstBar: Column = (at) => at;

/**
 * Returns for each bar how many bars ago the source had its first value. Pass the result to an average as `place`, so
 * that the average begins at that value.
 */
export const sinceFirstValue = (study: Study, source: Column): Column =>
  study.column((at, own) => {
    const before = own(at - 1);
    if (before >= 0) return before + 1;
    return Number.isNaN(source(at)) ? Number.NaN : 0;
  });

/**
 * Wilder's average: each new entry has the weight 1 / period. The first value is the simple average of `period`
 * entries, starting with the entry `first`.
 */
export function wilderAverage(study: Study, source: Column, period: number, first = 0): Column {
  const start = first + period - 1;
  study.reachBack(WILDER_REACH * period);
  return study.column((at, own) => {
    if (at === start) return windowSum(source, at, period) / period;
    return at > start ? (own(at - 1) * (period - 1) + source(at)) / period : Number.NaN;
  });
}

/** The weighted average: the newest entry has the weight `period`, the oldest has the weight 1. */
export function wma(study: Study, source: Column, period: number): Column {
  if (!(period >= 1)) return NONE;
  study.reachBack(WINDOW_REACH * period);
  const weights = (period * (period + 1)) / 2;
  return study.column((at) => {
    if (at < period - 1) return Number.NaN;
    let sum = 0;
    for (let weight = 1; weight <= period; weight++) sum += (source(at - period + weight) || 0) * weight;
    return sum / weights;
  });
}

export function hma(study: Study, source: Column, period: number): Column {
  if (!(period >= 2)) return NONE;
  const short = wma(study, source, Math.max(1, Math.floor(period / 2)));
  const long = wma(study, source, period);
  const smoothing = Math.max(1, Math.round(Math.sqrt(period)));
  const smoothed = wma(study, (at) => 2 * short(at) - long(at), smoothing);
  // Earlier values would include zeros from bars for which the inner averages had no value yet.
  return (at) => (at >= period + smoothing - 2 ? smoothed(at) : Number.NaN);
}

export function dema(study: Study, source: Column, period: number): Column {
  const once = ema(study, source, period);
  const twice = emaOfEma(study, once, period);
  return (at) => 2 * once(at) - twice(at);
}

export function tema(study: Study, source: Column, period: number): Column {
  const once = ema(study, source, period);
  const twice = emaOfEma(study, once, period);
  const thrice = emaOfEma(study, twice, period);
  return (at) => 3 * once(at) - 3 * twice(at) + thrice(at);
}

const emaOfEma = (study: Study, source: Column, period: number) =>
  ema(study, source, period, sinceFirstValue(study, source));
