import type { TimeWindow } from "../view/heatmap-view";
import type { PriceRange } from "../view/price-range";

/**
 * The value in dollars of the orders or liquidations at each price, for one part of the visible period. The heatmap has
 * columns of equal width, and this part fills the columns from index `ci` up to, but not including, `endCi`.
 */
export interface HeatColumn {
  ci: number;
  endCi: number;
  /**
   * The value in dollars of each row, with the lowest price first. The array can be longer than needed. The rest is 0.
   */
  grid: Float64Array;
  /** The same memory as `grid`. Each odd index has the upper half of a number, which is enough to compare sizes. */
  halves: Uint32Array;
  /** The market price at the time of this column, or NaN if it isn't known. */
  mid: number;
}

/**
 * A period and a price range, divided into cells. Both can extend a little beyond the visible part, so that no cell is
 * cut off.
 */
export interface GridPlace {
  time: TimeWindow;
  prices: PriceRange;
  maxCols: number;
  rows: number;
}

export interface HeatGrid extends GridPlace {
  /** Sorted by `ci`. */
  cols: readonly HeatColumn[];
}

/**
 * Returns columns that begin at whole multiples of their length. So each moment stays in the same column while the
 * visible period moves on. Otherwise, the heatmap would flicker.
 */
export function steadyColumns({ t0, t1 }: TimeWindow, columns: number): Pick<GridPlace, "time" | "maxCols"> {
  const columnMs = (t1 - t0) / columns;
  const start = Math.floor(t0 / columnMs) * columnMs;
  return { time: { t0: start, t1: start + (columns + 1) * columnMs }, maxCols: columns + 1 };
}

/** Each column gets more rows than it needs, so that it can be reused when the number of rows changes a little. */
const SPARE_ROWS = 16;

/**
 * Reuses the columns of the heatmap's previous frame. Allocating new ones for each frame of a drag would take
 * megabytes.
 */
export class ColumnPool {
  private readonly _columns: HeatColumn[] = [];
  private _taken: HeatColumn[] = [];

  /** Call before each repaint, so that `take` can reuse the columns of the previous repaint. */
  begin(): void {
    this._taken = [];
  }

  take(ci: number, rows: number, mid = Number.NaN): HeatColumn {
    const at = this._taken.length;
    let column = this._columns[at];
    if (column && column.grid.length >= rows && column.grid.length <= rows + 2 * SPARE_ROWS) column.grid.fill(0);
    else {
      const grid = new Float64Array(rows + SPARE_ROWS);
      column = { ci, endCi: ci + 1, grid, halves: new Uint32Array(grid.buffer), mid };
      this._columns[at] = column;
    }
    column.ci = ci;
    column.endCi = ci + 1;
    column.mid = mid;
    this._taken.push(column);
    return column;
  }

  /** Returns the columns that `take` has returned since the last `begin`. */
  columns(): readonly HeatColumn[] {
    return this._taken;
  }
}

/**
 * Converts recorded order books into columns. If several of them fall into one column, the last one counts. A column
 * extends to the next one, but for `holdMs` at most, because the orders may have changed since.
 */
export function gridFrames<F extends { ts: number; mid: number }>(
  frames: readonly F[],
  { time: { t0, t1 }, maxCols, rows }: GridPlace,
  holdMs: number,
  fill: (frame: F, grid: Float64Array) => void,
  pool = new ColumnPool(),
): readonly HeatColumn[] {
  pool.begin();
  if (!(t1 > t0 && maxCols > 0 && rows > 0)) return [];
  const columnMs = (t1 - t0) / maxCols;
  const columnOf = (ts: number) => Math.min(maxCols - 1, Math.max(0, Math.floor((ts - t0) / columnMs)));
  let last: HeatColumn | undefined;
  let lastEnd = 0;
  for (let at = 0; at < frames.length; at++) {
    const frame = frames[at] as F;
    const ci = columnOf(frame.ts);
    const next = frames[at + 1];
    if (next && columnOf(next.ts) === ci) continue;
    if (last) last.endCi = Math.min(ci, lastEnd);
    last = pool.take(ci, rows, frame.mid);
    lastEnd = Math.max(ci + 1, Math.ceil((frame.ts + holdMs - t0) / columnMs));
    fill(frame, last.grid);
  }
  if (last) last.endCi = Math.min(maxCols, lastEnd);
  return pool.columns();
}

/** Returns the value in dollars of the cell at a time and a price. Returns 0 if the cell is empty. */
export function cellAt({ cols, maxCols, rows, time, prices }: HeatGrid, ms: number, price: number): number {
  const ci = Math.floor(((ms - time.t0) / (time.t1 - time.t0)) * maxCols);
  return cols.findLast((column) => column.ci <= ci && ci < column.endCi)?.grid[rowOf(price, prices, rows)] ?? 0;
}

export const rowOf = (price: number, { low, high }: PriceRange, rows: number): number =>
  Math.min(rows - 1, Math.max(0, Math.floor(((price - low) / (high - low)) * rows)));

export const priceOfRow = (row: number, { low, high }: PriceRange, rows: number): number =>
  low + ((row + 0.5) / rows) * (high - low);
