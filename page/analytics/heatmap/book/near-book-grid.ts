import type { BookFrame } from "../../recorder/book-frame";
import { priceOfRow } from "../draw/heat-grid";
import type { PriceRange } from "../view/price-range";

/** The visible price range of a heatmap, divided into rows of equal height. */
export interface PriceWindow extends PriceRange {
  bucketCount: number;
}

export function nearBookWindow(mid: number, pct: number, bucketCount: number): PriceWindow {
  const reach = (Math.abs(mid) * pct) / 100;
  return { low: mid - reach, high: mid + reach, bucketCount };
}

/** Adds the value in dollars of the recorded orders to the rows of their prices. Default for `side`: both sides. */
export function addFrame(grid: Float64Array, { levels }: BookFrame, window: PriceWindow, side?: "bid" | "ask"): void {
  const { low, high, bucketCount } = window;
  const perPrice = bucketCount / (high - low);
  for (const level of levels) {
    const { price } = level;
    if (price < low || price > high || (side && level.side !== side)) continue;
    const row = Math.min(bucketCount - 1, Math.floor((price - low) * perPrice));
    grid[row] = (grid[row] as number) + level.volume * priceOfRow(row, window, bucketCount);
  }
}
