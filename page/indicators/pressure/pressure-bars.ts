import { type TakerMap, takerDelta } from "./taker-buy-data";

export type Pressure = "kauf" | "verkauf";

/** So many candles before are compared. */
const WINDOW = 200;
/** Fewer tell nothing. */
const LEAST_WINDOW = 50;
/** Of them, a candle must be among the largest. */
const SHARE = 0.1;

/** The candles in which one side took unusually much, by their times. */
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

/** The least of the largest values, of which there is this share. The values are ascending. */
export function upperQuantile(sorted: readonly number[], share: number): number {
  const count = sorted.length;
  const at = Math.min(count - 1, Math.max(0, Math.ceil(count * (1 - share))));
  return sorted[at] ?? Number.POSITIVE_INFINITY;
}

/** Behind all values that are not larger. */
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
