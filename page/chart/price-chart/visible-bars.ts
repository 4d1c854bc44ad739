import type { Candle } from "../../state/types";
import { type ChartApi, quietly } from "../kit";
import { lastBarAt } from "../last-bar-at";

export interface BarRange {
  from: number;
  to: number;
}

/**
 * Returns the indexes of the first and last visible bar in `bars`, or null if none is visible. Finds the bars by their
 * times, because the chart's time scale can begin before the first bar, so its indexes differ from those in `bars`.
 */
export function visibleBars(chart: ChartApi | null, bars: readonly Candle[]): BarRange | null {
  const times = chart && quietly(() => chart.timeScale().getVisibleRange());
  if (!times) return null;
  const to = lastBarAt(bars, times.to as number);
  let from = lastBarAt(bars, times.from as number);
  if (from < 0 || (bars[from] as Candle).time < (times.from as number)) from++;
  return from <= to ? { from, to } : null;
}
