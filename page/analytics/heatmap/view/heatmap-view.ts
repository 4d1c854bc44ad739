import { clamp } from "../../../state/numbers";
import { worldTime } from "../../../state/when";

export const DAY_MS = 86_400_000;
const HEATMAP_MIN_SPAN_MS = 120_000;
const HEATMAP_MAX_SPAN_MS = 90 * DAY_MS;
/** How far back the view can be moved, and how far back history is loaded. */
export const HEATMAP_MAX_LOOKBACK_MS = 90 * DAY_MS;
/** The zoom factor of one wheel notch, or of one press on a zoom button. */
export const HEATMAP_ZOOM_STEP = 1.25;

/** The period and the prices that a heatmap shows. The functions below return the same object if nothing changes. */
export interface HeatmapView {
  spanMs: number;
  /** The time at the right edge, in ms. Ignored while `followTime` is true. */
  rightTs: number;
  followTime: boolean;
  /** `priceLow` and `priceHigh` are ignored while `autoPrice` is true. */
  priceLow: number;
  priceHigh: number;
  autoPrice: boolean;
}

/** The fields of the view that the buttons and menus around a heatmap need. */
export type HeatmapViewPrefs = Pick<HeatmapView, "spanMs" | "followTime" | "autoPrice">;

export interface TimeWindow {
  /** Begin and end of the period, in ms. */
  t0: number;
  t1: number;
}

export const heatmapViewPrefs = ({ spanMs, followTime, autoPrice }: HeatmapView): HeatmapViewPrefs => ({
  spanMs,
  followTime,
  autoPrice,
});

export const clampHeatmapSpan = (ms: number): number =>
  Number.isFinite(ms) ? clamp(ms, HEATMAP_MIN_SPAN_MS, HEATMAP_MAX_SPAN_MS) : HEATMAP_MIN_SPAN_MS;

export const createHeatmapView = (spanMs: number, now = worldTime()): HeatmapView => ({
  spanMs: clampHeatmapSpan(spanMs),
  rightTs: now,
  followTime: true,
  priceLow: 0,
  priceHigh: 0,
  autoPrice: true,
});

export function heatmapTimeWindow({ spanMs, rightTs, followTime }: HeatmapView, now: number): TimeWindow {
  const t1 = followTime ? now : Math.min(rightTs, now);
  return { t0: t1 - spanMs, t1 };
}

/** Moves the right edge to the time `t`. If `t` isn't in the past, the view follows the present from then on. */
const setHeatmapRightEdge = (view: HeatmapView, t: number, now: number): HeatmapView =>
  t >= now
    ? { ...view, rightTs: now, followTime: true }
    : { ...view, rightTs: Math.max(t, now - HEATMAP_MAX_LOOKBACK_MS), followTime: false };

/** Zooms the time axis. The time at `relX` (0 = left edge) keeps its position. */
export function zoomHeatmapTime(view: HeatmapView, now: number, relX: number, factor: number): HeatmapView {
  const spanMs = clampHeatmapSpan(view.spanMs * factor);
  if (spanMs === view.spanMs) return view;
  const r = clamp(relX, 0, 1);
  const { t0, t1 } = heatmapTimeWindow(view, now);
  // At the right edge, take `t1` itself, because the calculated value can differ by a rounding error.
  const edge = r === 1 ? t1 : t0 + r * (t1 - t0) + (1 - r) * spanMs;
  return setHeatmapRightEdge({ ...view, spanMs }, edge, now);
}

export const panHeatmapTime = (view: HeatmapView, now: number, deltaMs: number): HeatmapView =>
  deltaMs === 0 || !Number.isFinite(deltaMs)
    ? view
    : setHeatmapRightEdge(view, heatmapTimeWindow(view, now).t1 + deltaMs, now);

/** Zooms the time axis. The right edge keeps its position. */
export function scaleHeatmapTime(view: HeatmapView, now: number, factor: number): HeatmapView {
  const spanMs = clampHeatmapSpan(view.spanMs * factor);
  if (spanMs === view.spanMs) return view;
  const next = { ...view, spanMs };
  return view.followTime ? next : setHeatmapRightEdge(next, heatmapTimeWindow(view, now).t1, now);
}

/** Lets the view follow the present and the data's price range again. */
export const resetHeatmapView = (view: HeatmapView): HeatmapView =>
  view.followTime && view.autoPrice ? view : { ...view, followTime: true, autoPrice: true };
