import type { HeatColumn } from "./heat-grid";

/** Returns the brightness of a cell with this value, from 0 to 1. */
export type Intensity = (value: number) => number;

/**
 * Sorting the values of hundreds of thousands of cells would be too slow, so each value is only assigned to a bucket.
 * There are 256 buckets for each doubling of the value, beginning at a millionth of a dollar.
 */
const STEPS = 256;
const LOWEST_EXPONENT = 1023 - 20;
export const VALUE_BUCKETS = 64 * STEPS;
/** Returns the bucket of a number above 0. `half` is the upper half of the number's 64 bits. */
export function bucketOf(half: number): number {
  const bucket = (half >>> 12) - LOWEST_EXPONENT * STEPS;
  return bucket < 0 ? 0 : bucket >= VALUE_BUCKETS ? VALUE_BUCKETS - 1 : bucket;
}

const scratch = new Float64Array(1);
const halves = new Uint32Array(scratch.buffer);

function bucketOfValue(value: number): number {
  scratch[0] = value;
  return bucketOf(halves[1] as number);
}

/** Writes to `counts` how many cells have a value in each bucket. Skips empty cells. Returns the sum of `counts`. */
function countCells(columns: readonly HeatColumn[], counts: Uint32Array): number {
  let total = 0;
  for (const { halves } of columns)
    for (let at = 1; at < halves.length; at += 2) {
      const half = halves[at] as number;
      if (half === 0) continue;
      const bucket = bucketOf(half);
      counts[bucket] = (counts[bucket] as number) + 1;
      total++;
    }
  return total;
}

const counted = new Uint32Array(VALUE_BUCKETS);

/** Returns the value that 99 % of the cells above 0 don't exceed. Returns 0 if all cells are empty. */
export function heatScaleMax(columns: readonly HeatColumn[]): number {
  counted.fill(0);
  const total = countCells(columns, counted);
  if (total === 0) return 0;
  // The result is larger than 99 % of the values. `above` is the number of cells above the result. Skip those cells,
  // beginning with the largest.
  let above = total - Math.min(total, Math.max(1, Math.ceil(0.99 * total)));
  let bucket = VALUE_BUCKETS - 1;
  while (above >= (counted[bucket] as number)) above -= counted[bucket--] as number;
  const values = new Float64Array(counted[bucket] as number);
  const [from, to] = [startOf(bucket), startOf(bucket + 1)];
  let size = 0;
  for (const { grid } of columns)
    for (let row = 0; row < grid.length; row++) {
      const value = grid[row] as number;
      if (value >= from && value < to) values[size++] = value;
    }
  return values.sort()[size - 1 - above] as number;
}

/** Returns the smallest value that belongs to a bucket. Values below or above all buckets belong to the nearest one. */
export function startOf(bucket: number): number {
  if (bucket <= 0) return Number.MIN_VALUE;
  if (bucket >= VALUE_BUCKETS) return Number.MAX_VALUE;
  halves[0] = 0;
  halves[1] = (bucket + LOWEST_EXPONENT * STEPS) << 12;
  return scratch[0] as number;
}

/** Returns a brightness scale by rank: the brightness of a cell depends on how many cells have a smaller value. */
export function buildRankScale(columns: readonly HeatColumn[]): Intensity {
  const counts = new Uint32Array(VALUE_BUCKETS);
  const total = countCells(columns, counts) || 1;
  const brightness = new Float64Array(VALUE_BUCKETS);
  let sum = 0;
  for (let bucket = 0; bucket < VALUE_BUCKETS; bucket++) {
    sum += counts[bucket] as number;
    brightness[bucket] = heatIntensityCurve(sum / total);
  }
  return (value) => brightness[bucketOfValue(value)] as number;
}

/**
 * Converts a cell's rank or relative size (`x`, from 0 to 1) into a brightness. Up to 0.6, cells stay dark. From 0.95
 * on, they are fully bright.
 */
export function heatIntensityCurve(x: number): number {
  if (x <= 0.6) return 0.06 + 0.083 * Math.max(0, x);
  const t = Math.min(1, (x - 0.6) / 0.35);
  return 0.11 + 0.89 * t * t * t;
}

export const sizeIntensity = (value: number, threshold: number): number =>
  value >= threshold ? 1 : heatIntensityCurve(0.6 + (0.35 * value) / threshold);

const RANK_SCALE_MS = 15_000;

/** Keeps a brightness scale for some seconds. With a new scale for each new order book, all colours would flicker. */
export interface RankScaleSlot {
  key: string;
  at: number;
  fn: Intensity | null;
}

export function cachedRankScale(
  slot: RankScaleSlot,
  key: string,
  columns: readonly HeatColumn[],
  now: number,
): Intensity {
  if (slot.fn && slot.key === key && Math.abs(now - slot.at) < RANK_SCALE_MS) return slot.fn;
  const fn = buildRankScale(columns);
  // Don't keep the scale of an empty heatmap, because it wouldn't fit the first data.
  Object.assign(slot, { key, at: now, fn: columns.length > 0 ? fn : null });
  return fn;
}

/**
 * Returns the cache key of a brightness scale. The key depends on the symbol, and on whether buy and sell orders have
 * their own colours (`hasSides`). It also changes when the price span changes by about 5 %, or the time span by a
 * minute.
 */
export function rankScaleKey(symbol: string, low: number, high: number, spanMs: number, hasSides: boolean): string {
  const span = high > low && low > 0 ? Math.round(Math.log(high - low) * 20) : 0;
  return [symbol, span, Math.round(spanMs / 60_000), hasSides ? 1 : 0].join("|");
}
