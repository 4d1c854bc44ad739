import { clamp } from "../../../state/numbers";
import type { LiquidationZonesData } from "./zones-data";

/** The visible part of the chart: candles (`from` and `to` are indexes) and prices. */
export interface ZonesView {
  from: number;
  to: number;
  lo: number;
  hi: number;
}

/**
 * The part of the chart that the user has zoomed to. If `time` is null, all candles are shown. If `price` is null, the
 * price range is chosen automatically.
 */
export interface ChosenView {
  time: { from: number; to: number } | null;
  price: { lo: number; hi: number } | null;
}

export const WHOLE_VIEW: ChosenView = { time: null, price: null };

const LEAST_CANDLES = 12;
const LEAST_STEPS = 6;
/** The price range extends at least this far above and below the current price, as a share of the price. */
const AROUND = 0.22;

export function zonesView({ kerzen, kurs, nahbereich }: LiquidationZonesData, { time, price }: ChosenView): ZonesView {
  const span = Math.min(kerzen.length, time ? time.to - time.from : kerzen.length);
  const from = clamp(time?.from ?? 0, 0, kerzen.length - span);
  const shown = kerzen.slice(Math.floor(from), Math.ceil(from + span));
  const lo = Math.min(kurs * (1 - AROUND), ...shown.map(({ l }) => l));
  const hi = Math.max(kurs * (1 + AROUND), ...shown.map(({ h }) => h));
  return { from, to: from + span, ...(price ?? nahbereich ?? { lo, hi }) };
}

/** Zooms the time. `at` is the position that doesn't move, as a share of the width. */
export function zoomTime({ from, to }: ZonesView, candles: number, at: number, factor: number): ChosenView["time"] {
  const span = clamp((to - from) * factor, Math.min(LEAST_CANDLES, candles), candles);
  return timeOf(from + at * (to - from - span), span, candles);
}

/** `at` is the price that doesn't move. Returns null if too few cells would be visible, so the view isn't changed. */
export function zoomPrice({ lo, hi }: ZonesView, at: number, factor: number, step: number): ChosenView["price"] {
  const range = { lo: at - (at - lo) * factor, hi: at + (hi - at) * factor };
  return range.hi - range.lo < LEAST_STEPS * step ? null : range;
}

export const moveTime = ({ from, to }: ZonesView, candles: number, by: number): ChosenView["time"] =>
  timeOf(from + by, to - from, candles);

/** Returns a time range within the candles. Null means all candles, including those that are added later. */
function timeOf(from: number, span: number, candles: number): ChosenView["time"] {
  const start = clamp(from, 0, candles - span);
  return span < candles ? { from: start, to: start + span } : null;
}
