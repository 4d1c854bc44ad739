import type { ColumnPool, GridPlace, HeatColumn } from "../draw/heat-grid";
import { rowOf } from "../draw/heat-grid";
import { candleInterval, type HeatCandle } from "../draw/prices";
import type { TimeWindow } from "../view/heatmap-view";
import type { PriceRange } from "../view/price-range";

interface PricedEvent {
  /** The time in ms. */
  ts: number;
  price: number;
}

/** Adds up the weights of all events that fall into the same cell of the heatmap. Returns only columns with events. */
export function gridFromWeightedEvents<E extends PricedEvent>(
  events: readonly E[],
  { time: { t0, t1 }, prices, maxCols, rows }: GridPlace,
  weightOf: (event: E) => number | null,
  pool: ColumnPool,
): readonly HeatColumn[] {
  pool.begin();
  const { low, high } = prices;
  if (!(maxCols > 0 && rows > 0 && t1 > t0 && high > low)) return [];
  const columns = new Map<number, HeatColumn>();
  for (const event of events) {
    const { ts, price } = event;
    const weight = weightOf(event) ?? 0;
    if (!(weight > 0 && ts >= t0 && ts <= t1 && price >= low && price <= high)) continue;
    const ci = Math.min(maxCols - 1, Math.floor(((ts - t0) / (t1 - t0)) * maxCols));
    const column = columns.get(ci) ?? pool.take(ci, rows);
    columns.set(ci, column);
    const row = rowOf(price, prices, rows);
    column.grid[row] = (column.grid[row] as number) + weight;
  }
  // Events can arrive in the wrong order, so sort the columns.
  return [...columns.values()].sort((one, other) => one.ci - other.ci);
}

const MARGIN = 0.04;
const NEAR_MS = 60_000;

interface Shown extends TimeWindow {
  candles: readonly HeatCandle[];
  events: readonly PricedEvent[];
  last: PriceRange | null;
}

/**
 * Returns the price range for the period from `t0` to `t1`. Uses the first of these that is known: the range of the
 * period's candles, the range of its events, the range that was shown before (`last`), the range of all candles.
 */
export function autoPriceRangeForEvents({ candles, events, t0, t1, last }: Shown): PriceRange | null {
  const interval = candleInterval(candles) ?? NEAR_MS;
  const inWindow = candles.filter(({ t }) => t + interval >= t0 - NEAR_MS && t <= t1 + NEAR_MS);
  const prices = events.filter(({ ts, price }) => ts >= t0 && ts <= t1 && Number.isFinite(price));
  const known = last && last.high > last.low ? last : null;
  return (
    rangeAround(inWindow.map(({ l, h }) => [l, h])) ??
    rangeAround(prices.map(({ price }) => [price, price])) ??
    known ??
    rangeAround(candles.map(({ l, h }) => [l, h]))
  );
}

function rangeAround(extents: readonly (readonly [low: number, high: number])[]): PriceRange | null {
  if (extents.length === 0) return null;
  let [low, high] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const [lowest, highest] of extents) {
    low = Math.min(low, lowest);
    high = Math.max(high, highest);
  }
  const margin = MARGIN * (high - low) || 0.001 * Math.abs(high) || 1;
  return { low: low - margin, high: high + margin };
}
