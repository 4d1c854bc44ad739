import type { Candle } from "../../state/types";
import { combine, ema, noValues, type Series, sma, type Values } from "./averages";

/** Bars of which some may be missing. */
type Bars = readonly (Candle | null | undefined)[];

export interface Channel {
  upper: Values;
  middle: Values;
  lower: Values;
}

const PRICES: Readonly<Record<string, (bar: Candle) => number>> = {
  open: (bar) => bar.open,
  high: (bar) => bar.high,
  low: (bar) => bar.low,
  hl2: (bar) => (bar.high + bar.low) / 2,
  hlc3: (bar) => (bar.high + bar.low + bar.close) / 3,
  ohlc4: (bar) => (bar.open + bar.high + bar.low + bar.close) / 4,
};

export function barPrice(bar: Candle, source: string): number {
  const price = Object.hasOwn(PRICES, source) ? PRICES[source] : undefined;
  return price ? price(bar) : bar.close;
}

export const priceSourceSeries = (bars: readonly Candle[], source: string): number[] =>
  bars.map((bar) => barPrice(bar, source));

export function bollinger(series: Series, period: number, factor: number): Channel {
  const middle = sma(series, period);
  const deviations = middle.map((mean, at) => {
    if (mean === null) return null;
    return Math.sqrt(windowSum(series, at, period, (entry) => (entry - mean) ** 2) / period);
  });
  return around(middle, deviations, factor);
}

/** The width of the Bollinger bands in relation to their middle. */
export function bollingerBandwidth(series: Series, period: number, factor: number): Values {
  const { upper, middle, lower } = bollinger(series, period, factor);
  return combine((top, mean, bottom) => (top - bottom) / mean, upper, middle, lower).map((width, at) =>
    middle[at] === 0 ? null : width,
  );
}

export function donchian(bars: Bars, period: number): Channel {
  const upper = noValues(bars);
  const lower = noValues(bars);
  for (let at = period - 1; at < bars.length; at++) {
    const { high, low } = extremes(bars, at, period);
    upper[at] = high;
    lower[at] = low;
  }
  return { upper, middle: combine((top, bottom) => (top + bottom) / 2, upper, lower), lower };
}

export function keltner(
  bars: readonly Candle[],
  emaPeriod: number,
  atrPeriod: number,
  multiplier: number,
  source = "close",
): Channel {
  return around(ema(priceSourceSeries(bars, source), emaPeriod), atr(bars, atrPeriod), multiplier);
}

/** Average true range, smoothed by Wilder's rule. */
export function atr(bars: Bars, period: number): Values {
  const values = noValues(bars);
  let average = 0;
  for (let at = 0; at < bars.length; at++) {
    const range = trueRange(bars, at);
    average = at < period ? average + range / period : (average * (period - 1) + range) / period;
    if (at >= period - 1) values[at] = average;
  }
  return values;
}

function trueRange(bars: Bars, at: number): number {
  const bar = bars[at];
  if (!bar) return 0;
  if (at === 0) return bar.high - bar.low;
  const close = bars[at - 1]?.close;
  if (close === undefined) return 0;
  return Math.max(bar.high - bar.low, Math.abs(bar.high - close), Math.abs(bar.low - close));
}

export function williamsR(bars: Bars, period: number): Values {
  return bars.map((bar, at) => {
    if (at < period - 1) return null;
    const { high, low } = extremes(bars, at, period);
    if (high === null || low === null || high === low) return -50;
    return ((bar?.close ?? 0) - high) / ((high - low) / 100);
  });
}

/** Commodity channel index. */
export function cci(bars: readonly Candle[], period: number): Values {
  const typical = priceSourceSeries(bars, "hlc3");
  return sma(typical, period).map((mean, at) => {
    if (mean === null) return null;
    const deviation = windowSum(typical, at, period, (price) => Math.abs(price - mean)) / period;
    // What is left of equal prices is the rounding of their mean.
    if (deviation <= Math.abs(mean) * 1e-12) return 0;
    return ((typical[at] ?? 0) - mean) / (0.015 * deviation);
  });
}

export const momentum = (series: Series, period: number): Values =>
  series.map((entry, at) => (at < period ? null : (entry ?? 0) - (series[at - period] ?? 0)));

export function onBalanceVolume(bars: Bars): Values {
  let total = 0;
  return bars.map((bar, at) => {
    if (!bar) return null;
    const last = bars[at - 1];
    total = last ? total + Math.sign(bar.close - last.close) * (bar.volume ?? 0) : 0;
    return total;
  });
}

export function chaikinMoneyFlow(bars: readonly Candle[], period: number): Values {
  const flow = bars.map(({ high, low, close, volume = 0 }) =>
    high === low ? 0 : ((close - low - (high - close)) / (high - low)) * volume,
  );
  const volumes = bars.map((bar) => bar.volume ?? 0);
  const itself = (value: number) => value;
  return flow.map((_, at) => {
    if (at < period - 1) return null;
    // Summed anew each time: a running sum would not come back to 0.
    const volume = windowSum(volumes, at, period, itself);
    return volume === 0 ? 0 : windowSum(flow, at, period, itself) / volume;
  });
}

function windowSum(series: Series, at: number, period: number, term: (entry: number) => number): number {
  let sum = 0;
  for (let index = Math.max(0, at - period + 1); index <= at; index++) sum += term(series[index] ?? 0);
  return sum;
}

/** The middle keeps its values where the distance has none yet. */
function around(middle: Values, distance: Series, factor: number): Channel {
  return {
    upper: combine((mean, width) => mean + factor * width, middle, distance),
    middle,
    lower: combine((mean, width) => mean - factor * width, middle, distance),
  };
}

function extremes(bars: Bars, at: number, period: number): { high: number | null; low: number | null } {
  let high: number | null = null;
  let low: number | null = null;
  for (let index = Math.max(0, at - period + 1); index <= at; index++) {
    const bar = bars[index];
    if (!bar) continue;
    if (high === null || bar.high > high) high = bar.high;
    if (low === null || bar.low < low) low = bar.low;
  }
  return { high, low };
}
