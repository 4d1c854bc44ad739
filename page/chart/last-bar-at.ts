import type { Candle } from "../state/types";

/** The index of the last bar that began at or before a time, in seconds; -1 when all began later. */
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
