import { type TakerMap, takerDelta } from "./taker-buy-data";

export type Pressure = "kauf" | "verkauf";

/** Each candle is compared with this many candles before it. */
const WINDOW = 200;
/** With fewer earlier candles, a comparison says nothing, so no candle is marked. */
const LEAST_WINDOW = 50;
/** A candle is marked if its surplus of buys or sells is as large as in the top 10 % of the candles before it. */
const SHARE = 0.1;

/** Returns the candles in which buyers or sellers were unusually strong, by the time of the candle. */
export function classifyPressureBars(bars: readonly { time: number }[], taker: TakerMap | null): Map<number, Pressure> {
  const marks = new Map<number, Pressure>();
  if (!taker) return marks;
  const before: number[] = [];
  const sorted: number[] = [];
  for (const { time } of bars) {
    const { volume, takerBuy } = taker.get(time) ?? { volume: 0, takerBuy: 0 };
    if (!(volume > 0 && Number.isFinite(volume) && Number.isFinite(takerBuy))) continue;
    const delta = takerDelta(volume, takerBuy);
    const size = Math.abs(delta);
    if (sorted.length >= LEAST_WINDOW && delta !== 0 && size >= upperQuantile(sorted, SHARE))
      marks.set(time, delta > 0 ? "kauf" : "verkauf");
    before.push(size);
    sorted.splice(placeOf(sorted, size), 0, size);
    if (sorted.length > WINDOW) sorted.splice(placeOf(sorted, before[before.length - 1 - WINDOW] as number) - 1, 1);
  }
  return marks;
}

/**
 * Returns the smallest value that still belongs to the largest ones: for a `share` of 0.1, to the largest 10 %.
 * `sorted` must be ascending.
 */
export function upperQuantile(sorted: readonly number[], share: number): number {
  const count = sorted.length;
  const at = Math.min(count - 1, Math.max(0, Math.ceil(count * (1 - share))));
  return sorted[at] ?? Number.POSITIVE_INFINITY;
}

/** Returns the index after the last value that is less than or equal to `value`. */
function placeOf(sorted: readonly number[], value: number): number {
  let low = 0;
  let high = sorted.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if ((sorted[middle] as number) <= value) low = middle + 1;
    else high = middle;
  }
  return low;
}
