/** Null where a value is missing; in sums such an entry counts as 0. */
export type Series = readonly (number | null)[];
export type Values = (number | null)[];

/** The quick EMA lines of a chart. */
export const chartEma = (closes: Series, period: number): Values => ema(closes, period);

export function sma(series: Series, period: number): Values {
  const values = noValues(series);
  if (period < 1) return values;
  let sum = 0;
  for (let at = 0; at < series.length; at++) {
    sum += series[at] ?? 0;
    if (at >= period) sum -= series[at - period] ?? 0;
    if (at >= period - 1) values[at] = sum / period;
  }
  return values;
}

/** Begins with the plain mean of the first `period` entries. */
export function ema(series: Series, period: number): Values {
  const values = noValues(series);
  if (period < 1 || series.length < period) return values;
  let last = 0;
  for (let at = 0; at < period; at++) last += series[at] ?? 0;
  last /= period;
  values[period - 1] = last;
  for (let at = period; at < series.length; at++) {
    last = nextEma(last, series[at] ?? 0, period);
    values[at] = last;
  }
  return values;
}

export function nextEma(last: number, entry: number, period: number): number {
  const weight = 2 / (period + 1);
  return entry * weight + last * (1 - weight);
}

/** For a series that begins with the warm-up of another average. */
export function emaFromFirstValue(series: Series, period: number): Values {
  const first = series.findIndex((entry) => entry !== null);
  if (first < 0) return noValues(series);
  return [...series.slice(0, first).fill(null), ...ema(series.slice(first), period)];
}

export function wma(series: Series, period: number): Values {
  const values = noValues(series);
  if (period < 1) return values;
  for (let at = period - 1; at < series.length; at++) {
    let sum = 0;
    for (let weight = 1; weight <= period; weight++) sum += (series[at - period + weight] ?? 0) * weight;
    values[at] = sum / ((period * (period + 1)) / 2);
  }
  return values;
}

export function hma(series: Series, period: number): Values {
  if (period < 2) return noValues(series);
  const short = wma(series, Math.max(1, Math.floor(period / 2)));
  const long = wma(series, period);
  const smoothing = Math.max(1, Math.round(Math.sqrt(period)));
  const differences = combine((a, b) => 2 * a - b, short, long).map((value) => value ?? 0);
  // The zeros of the warm-up must not reach the result.
  const warmUp = period - 1 + smoothing - 1;
  return wma(differences, smoothing).map((value, at) => (at < warmUp ? null : value));
}

export function dema(series: Series, period: number): Values {
  const once = ema(series, period);
  return combine((e1, e2) => 2 * e1 - e2, once, emaFromFirstValue(once, period));
}

export function tema(series: Series, period: number): Values {
  const once = ema(series, period);
  const twice = emaFromFirstValue(once, period);
  return combine((e1, e2, e3) => 3 * e1 - 3 * e2 + e3, once, twice, emaFromFirstValue(twice, period));
}

export const noValues = (series: { length: number }): Values => new Array(series.length).fill(null);

/** A value where each of the two or three series has one. */
export function combine(
  rule: (a: number, b: number, c: number) => number,
  first: Series,
  second: Series,
  third: Series = second,
): Values {
  const values = noValues(first);
  for (let at = 0; at < first.length; at++) {
    const a = first[at] ?? null;
    const b = second[at] ?? null;
    const c = third[at] ?? null;
    if (a !== null && b !== null && c !== null) values[at] = rule(a, b, c);
  }
  return values;
}
