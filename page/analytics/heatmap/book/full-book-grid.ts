import type { BookMaps } from "../../../feeds/books/book-buckets";
import { type ColumnPool, type GridPlace, gridFrames, type HeatColumn } from "../draw/heat-grid";
import type { BandFrame, Levels } from "../history/band-frames";
import type { PriceRange } from "../view/price-range";

const MOST_ROWS = 1200;

/** The price bands of a picture; several share a row where they would be finer than the screen. */
export interface BandRows {
  bucketSize: number;
  lowIdx: number;
  /** Exclusive. */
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

/** What the rows cover: whole bands, and so a little more than was asked for. */
export const rangeOfRows = ({ bucketSize, lowIdx, rowMerge, effRows }: BandRows): PriceRange => ({
  low: lowIdx * bucketSize,
  high: (lowIdx + effRows * rowMerge) * bucketSize,
});

/** The dollars that stood at each price over the time of a window. */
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

/** Recorded levels lie at their band's price. */
export function addLevels(
  grid: Float64Array,
  levels: Levels,
  { bucketSize, lowIdx, rowMerge, effRows }: BandRows,
): void {
  // Hundreds of thousands in a redraw, so without a division or a call for each. Half a band keeps them off the edges.
  const [perPrice, start] = [1 / (bucketSize * rowMerge), (lowIdx - 0.5) / rowMerge];
  for (let at = 0; at < levels.length; at += 2) {
    const price = levels[at] as number;
    const place = price * perPrice - start;
    if (place < 0 || place >= effRows) continue;
    const row = place | 0;
    grid[row] = (grid[row] as number) + price * (levels[at + 1] as number);
  }
}

/** Orders of the living book lie anywhere within their band. */
export function addOrders(grid: Float64Array, orders: BookMaps["bids"], rows: BandRows): void {
  const { bucketSize, lowIdx, highIdx, rowMerge } = rows;
  for (const [price, quantity] of orders) {
    // A price on the edge is a hair below it after the division.
    const index = Math.floor(price / bucketSize + 1e-9);
    if (index < lowIdx || index >= highIdx) continue;
    const row = ((index - lowIdx) / rowMerge) | 0;
    grid[row] = (grid[row] as number) + price * quantity;
  }
}
