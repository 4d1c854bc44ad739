import { clamp } from "../../../state/numbers";
import type { HeatmapView } from "./heatmap-view";

export interface PriceRange {
  low: number;
  high: number;
}

/** The smallest and the largest allowed price range, as shares of the price. */
export interface PriceSpanLimits {
  minSpanRel: number;
  maxSpanRel: number;
}

const HEATMAP_PRICE_SPAN_LIMITS: PriceSpanLimits = { minSpanRel: 0.002, maxSpanRel: 2 };

/** Returns the price range in use. `autoRange` is the range that fits the data. */
function heatmapPriceRange(view: HeatmapView, autoRange: PriceRange | null): PriceRange | null {
  if (!view.autoPrice) return { low: view.priceLow, high: view.priceHigh };
  return autoRange && autoRange.high > autoRange.low ? autoRange : null;
}

/** Zooms the price range. The price at `relY` (0 = top) keeps its position. Prices below 0 are cut off. */
export function zoomHeatmapPrice(
  view: HeatmapView,
  autoRange: PriceRange | null,
  relY: number,
  factor: number,
  limits = HEATMAP_PRICE_SPAN_LIMITS,
): HeatmapView {
  const range = heatmapPriceRange(view, autoRange);
  if (!range) return view;
  const r = clamp(relY, 0, 1);
  const anchor = range.high - r * (range.high - range.low);
  const span = limited((range.high - range.low) * factor, anchor, limits);
  if (!(span > 0)) return view;
  const high = anchor + r * span;
  return withRange(view, Math.max(0, high - span), high);
}

/** Moves the price range by `relDy`, a share of its height. Positive values move to higher prices. */
export function panHeatmapPrice(view: HeatmapView, autoRange: PriceRange | null, relDy: number): HeatmapView {
  const range = heatmapPriceRange(view, autoRange);
  if (!range || relDy === 0 || !Number.isFinite(relDy)) return view;
  const span = range.high - range.low;
  return withRange(view, ...aboveZero(range.low + relDy * span, span));
}

/** Zooms the price range around its middle. */
export function scaleHeatmapPrice(
  view: HeatmapView,
  autoRange: PriceRange | null,
  factor: number,
  limits = HEATMAP_PRICE_SPAN_LIMITS,
): HeatmapView {
  const range = heatmapPriceRange(view, autoRange);
  if (!range) return view;
  const middle = (range.low + range.high) / 2;
  const span = limited((range.high - range.low) * factor, middle, limits);
  return span > 0 ? withRange(view, ...aboveZero(middle - span / 2, span)) : view;
}

const limited = (span: number, anchor: number, { minSpanRel, maxSpanRel }: PriceSpanLimits) =>
  anchor > 0 ? clamp(span, anchor * minSpanRel, anchor * maxSpanRel) : span;

function aboveZero(low: number, span: number): [low: number, high: number] {
  const start = Math.max(0, low);
  return [start, start + span];
}

const withRange = (view: HeatmapView, priceLow: number, priceHigh: number): HeatmapView =>
  priceHigh > priceLow ? { ...view, priceLow, priceHigh, autoPrice: false } : view;
