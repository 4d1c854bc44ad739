import type { HeatGrid } from "./heat-grid";
import { type Surface, withinHeat } from "./surface";

export interface HeatCandle {
  /** The opening time, in ms. */
  t: number;
  o: number;
  h: number;
  l: number;
  c: number;
}

/** A large single event, such as a liquidation, that is drawn as a dot. */
export interface HeatDot {
  /** The time in ms. */
  t: number;
  price: number;
  notional: number;
  side: "long" | "short";
}

/** The largest width of a candle, in px, so that the cells between the candles stay visible. */
const WIDEST_BODY = 9;
const RISING = "rgba(34,197,94,0.95)";
const FALLING = "rgba(239,68,68,0.95)";
const DOT_COLOURS = { long: "244,63,94", short: "45,212,191" } as const;
/** If a dot's centre is up to this many px outside of the heatmap, the dot can still be partly visible. */
const DOT_REACH = 12;

export function drawCandles(surface: Surface, candles: readonly HeatCandle[], t0: number, t1: number): void {
  const { context, heatW, xOf, yOf, sharp, hairline } = surface;
  const interval = candleInterval(candles) ?? (t1 - t0) / candles.length;
  const body = Math.min(WIDEST_BODY, Math.max(1, (interval / (t1 - t0)) * heatW * 0.62));
  withinHeat(surface, () => {
    for (const { t, o, h, l, c } of candles) {
      const x = xOf(t + interval / 2);
      if (x < -body || x > heatW + body) continue;
      context.fillStyle = c >= o ? RISING : FALLING;
      const wick = Math.max(1, hairline);
      context.fillRect(sharp(x) - wick / 2, yOf(h), wick, Math.max(1, yOf(l) - yOf(h)));
      const top = yOf(Math.max(o, c));
      context.fillRect(sharp(x) - body / 2, top, body, Math.max(1, yOf(Math.min(o, c)) - top));
    }
  });
}

/** Returns the ms between two candles, or undefined if there are fewer than two candles. */
export function candleInterval(candles: readonly { t: number }[]): number | undefined {
  for (let at = 1; at < Math.min(8, candles.length); at++) {
    const step = (candles[at]?.t ?? 0) - (candles[at - 1]?.t ?? 0);
    if (step > 0) return step;
  }
  return undefined;
}

/** Draws the price line from each column's own price, with a gap where nothing was recorded. */
export function drawPriceLine(surface: Surface, { cols, maxCols, time }: HeatGrid, look: "plain" | "strong"): void {
  const { context, xOf, yOf } = surface;
  if (cols.length < 2) return;
  const columnMs = (time.t1 - time.t0) / maxCols;
  const trace = () => {
    context.beginPath();
    let end = -1;
    for (const { ci, endCi, mid } of cols) {
      const [x, y] = [xOf(time.t0 + (ci + 0.5) * columnMs), yOf(mid)];
      if (!Number.isFinite(y)) end = -1;
      else if (ci > end) context.moveTo(x, y);
      else context.lineTo(x, y);
      if (Number.isFinite(y)) end = endCi;
    }
  };
  withinHeat(surface, () => {
    context.lineJoin = "round";
    trace();
    for (const [colour, width] of look === "plain"
      ? ([["rgba(255,255,255,0.9)", 1.25]] as const)
      : ([
          ["rgba(0,0,0,0.6)", 4],
          ["#fde047", 2],
        ] as const)) {
      context.strokeStyle = colour;
      context.lineWidth = width;
      context.stroke();
    }
  });
}

export function drawDots(surface: Surface, dots: readonly HeatDot[]): void {
  const { context, heatW, heatH, xOf, yOf } = surface;
  const largest = dots.reduce((most, { notional }) => Math.max(most, notional), 1);
  withinHeat(surface, () => {
    context.lineWidth = 1;
    for (const { t, price, notional, side } of dots) {
      const [x, y] = [xOf(t), yOf(price)];
      if (x < -DOT_REACH || x > heatW + DOT_REACH || y < -DOT_REACH || y > heatH + DOT_REACH) continue;
      context.beginPath();
      context.arc(x, y, 2 + 8 * Math.sqrt(notional / largest), 0, 2 * Math.PI);
      context.fillStyle = `rgba(${DOT_COLOURS[side]},0.55)`;
      context.fill();
      context.strokeStyle = `rgba(${DOT_COLOURS[side]},0.9)`;
      context.stroke();
    }
  });
}
