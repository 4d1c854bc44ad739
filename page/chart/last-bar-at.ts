import type { Candle } from "../state/types";

/** Returns the index of the last bar that began at or before `time` (in seconds), or -1 if all bars began later. */
export function lastBarAt(bars: readonly Pick<Candle, "time">[], time: number): number {
  let low = 0;
  let high = bars.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if ((bars[middle] as Candle).time <= time) low = middle + 1;
    else high = middle;
  }
  return low - 1;
}
