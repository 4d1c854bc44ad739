import type { Candle } from "../../state/types";
import { type ChartApi, quietly } from "../kit";
import { lastBarAt } from "../last-bar-at";

export interface BarRange {
  from: number;
  to: number;
}

/**
 * Returns the indexes of the first and last visible bar in `bars`, or null if none is visible. Compares the times,
 * because the time scale can begin before the list, and always continues after it.
 */
export function visibleBars(chart: ChartApi | null, bars: readonly Candle[]): BarRange | null {
  const times = chart && quietly(() => chart.timeScale().getVisibleRange());
  if (!times) return null;
  const to = lastBarAt(bars, times.to as number);
  let from = lastBarAt(bars, times.from as number);
  if (from < 0 || (bars[from] as Candle).time < (times.from as number)) from++;
  return from <= to ? { from, to } : null;
}
