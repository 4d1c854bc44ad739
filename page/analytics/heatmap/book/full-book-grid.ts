import type { BookMaps } from "../../../feeds/books/book-buckets";
import { type ColumnPool, type GridPlace, gridFrames, type HeatColumn } from "../draw/heat-grid";
import type { BandFrame, Levels } from "../history/band-frames";
import type { PriceRange } from "../view/price-range";

const MOST_ROWS = 1200;

/** The price bands in the visible price range. If there are more than `MOST_ROWS`, several bands share a row. */
export interface BandRows {
  bucketSize: number;
  lowIdx: number;
  /** The index of the first band above the visible price range. */
  highIdx: number;
  rowMerge: number;
  effRows: number;
}

export function bandRows({ low, high }: PriceRange, bucketSize: number): BandRows {
  const lowIdx = Math.floor(low / bucketSize);
  const highIdx = Math.max(lowIdx + 1, Math.ceil(high / bucketSize));
  const rowMerge = Math.max(1, Math.ceil((highIdx - lowIdx) / MOST_ROWS));
  return { bucketSize, lowIdx, highIdx, rowMerge, effRows: Math.ceil((highIdx - lowIdx) / rowMerge) };
}

/**
 * Returns the price range of all rows together. It can exceed the visible range a little, because it contains whole
 * bands.
 */
export const rangeOfRows = ({ bucketSize, lowIdx, rowMerge, effRows }: BandRows): PriceRange => ({
  low: lowIdx * bucketSize,
  high: (lowIdx + effRows * rowMerge) * bucketSize,
});

/** Returns the value in dollars of the orders at each price over time, as columns. */
export const gridHeatmapFrames = (
  frames: readonly BandFrame[],
  place: GridPlace,
  rows: BandRows,
  holdMs: number,
  pool?: ColumnPool,
): readonly HeatColumn[] =>
  gridFrames(
    frames,
    place,
    holdMs,
    ({ b, a }, grid) => {
      addLevels(grid, b, rows);
      addLevels(grid, a, rows);
    },
    pool,
  );

/**
 * Adds the value in dollars of recorded orders to the rows of their price bands. The recorded price is the lower edge
 * of the band.
 */
export function addLevels(
  grid: Float64Array,
  levels: Levels,
  { bucketSize, lowIdx, rowMerge, effRows }: BandRows,
): void {
  // This loop handles hundreds of thousands of levels, so it avoids divisions and calls. Each price is the lower edge
  // of its band. `- 0.5` lowers `start` by half a band. So each price counts as the middle of its band, where a
  // rounding error can't move it into the band below.
  const [perPrice, start] = [1 / (bucketSize * rowMerge), (lowIdx - 0.5) / rowMerge];
  for (let at = 0; at < levels.length; at += 2) {
    const price = levels[at] as number;
    const place = price * perPrice - start;
    if (place < 0 || place >= effRows) continue;
    const row = place | 0;
    grid[row] = (grid[row] as number) + price * (levels[at + 1] as number);
  }
}

/** Adds the value in dollars of a live book's orders to the rows of their price bands. */
export function addOrders(grid: Float64Array, orders: BookMaps["bids"], rows: BandRows): void {
  const { bucketSize, lowIdx, highIdx, rowMerge } = rows;
  for (const [price, quantity] of orders) {
    // For a price at the lower edge of a band, the quotient can be slightly too small, so add a tolerance.
    const index = Math.floor(price / bucketSize + 1e-9);
    if (index < lowIdx || index >= highIdx) continue;
    const row = ((index - lowIdx) / rowMerge) | 0;
    grid[row] = (grid[row] as number) + price * quantity;
  }
}
