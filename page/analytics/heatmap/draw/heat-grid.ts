import type { TimeWindow } from "../view/heatmap-view";
import type { PriceRange } from "../view/price-range";

/** What one moment holds at each price; it is painted from column `ci` up to `endCi`. */
export interface HeatColumn {
  ci: number;
  /** Exclusive. */
  endCi: number;
  /** Dollars for each row, the lowest price first; it may be longer than the rows, with nothing in the rest. */
  grid: Float64Array;
  /** The same memory: the leading half of each number, which tells its size, is at every odd place. */
  halves: Uint32Array;
  /** The price at that time; not a number when unknown. */
  mid: number;
}

/** Times and prices cut into cells. They may reach a little over the picture's edges, so that they stay whole. */
export interface GridPlace {
  time: TimeWindow;
  prices: PriceRange;
  maxCols: number;
  rows: number;
}

export interface HeatGrid extends GridPlace {
  /** By rising `ci`. */
  cols: readonly HeatColumn[];
}

/**
 * Columns that begin at whole multiples of their length: as time goes on, a moment stays in its column, and the picture
 * moves instead of flickering.
 */
export function steadyColumns({ t0, t1 }: TimeWindow, columns: number): Pick<GridPlace, "time" | "maxCols"> {
  const columnMs = (t1 - t0) / columns;
  const start = Math.floor(t0 / columnMs) * columnMs;
  return { time: { t0: start, t1: start + (columns + 1) * columnMs }, maxCols: columns + 1 };
}

/** Moving the prices by half a row may need one row more. */
const SPARE_ROWS = 16;

/** Lends the columns of the last picture to the next one: a drag would else fill megabytes with each frame. */
export class ColumnPool {
  private readonly _columns: HeatColumn[] = [];
  private _taken: HeatColumn[] = [];

  /** Takes all columns back. */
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

  /** What was taken since `begin`. */
  columns(): readonly HeatColumn[] {
    return this._taken;
  }
}

/**
 * One column for each that has a frame, the last one counting. It goes on until the next one, though no longer than
 * `holdMs`: where nothing was recorded, nobody knows whether the orders stayed.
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

/** What was painted at a time and a price; 0 for nothing. */
export function cellAt({ cols, maxCols, rows, time, prices }: HeatGrid, ms: number, price: number): number {
  const ci = Math.floor(((ms - time.t0) / (time.t1 - time.t0)) * maxCols);
  return cols.findLast((column) => column.ci <= ci && ci < column.endCi)?.grid[rowOf(price, prices, rows)] ?? 0;
}

export const rowOf = (price: number, { low, high }: PriceRange, rows: number): number =>
  Math.min(rows - 1, Math.max(0, Math.floor(((price - low) / (high - low)) * rows)));

export const priceOfRow = (row: number, { low, high }: PriceRange, rows: number): number =>
  low + ((row + 0.5) / rows) * (high - low);
