import type { TimeWindow } from "../view/heatmap-view";
import type { PriceRange } from "../view/price-range";

/** The sizes of a heatmap, and functions that convert times and prices into positions. All in CSS pixels. */
export interface Surface {
  context: CanvasRenderingContext2D;
  width: number;
  height: number;
  /** The size of the heatmap itself, without profile and time axis. The heatmap is at the canvas's upper left. */
  heatW: number;
  heatH: number;
  xOf(ms: number): number;
  yOf(price: number): number;
  /** Returns the nearest position at which a line of one device pixel is sharp. */
  sharp(place: number): number;
  /** The size of a device pixel in CSS pixels. */
  hairline: number;
}

export function createSurface(
  context: CanvasRenderingContext2D,
  size: { width: number; height: number; heatW: number; heatH: number },
  { low, high }: PriceRange,
  { t0, t1 }: TimeWindow,
): Surface {
  const dots = context.getTransform().a || 1;
  return {
    ...size,
    context,
    xOf: (ms) => ((ms - t0) / (t1 - t0)) * size.heatW,
    yOf: (price) => size.heatH * (1 - (price - low) / (high - low)),
    sharp: (place) => (Math.floor(place * dots) + 0.5) / dots,
    hairline: 1 / dots,
  };
}

/** Calls `draw`, and cuts off what it draws outside of the heatmap. */
export function withinHeat({ context, heatW, heatH }: Surface, draw: () => void): void {
  context.save();
  context.beginPath();
  context.rect(0, 0, heatW, heatH);
  context.clip();
  draw();
  context.restore();
}

export const LABEL_FONT = '11px Consolas, "SF Mono", Menlo, "DejaVu Sans Mono", monospace';
export const LABEL_COLOUR = "rgba(226, 232, 240, 0.92)";
const LABEL_BOX = "rgba(6, 8, 14, 0.72)";
const LABEL_HEIGHT = 15;

/** Draws a text on a dark box, so that it stays readable. `x` is its left or right end, `y` its vertical middle. */
export function drawLabel(
  { context }: Surface,
  text: string,
  x: number,
  y: number,
  { align = "left", colour = LABEL_COLOUR }: { align?: "left" | "right"; colour?: string } = {},
): void {
  const width = context.measureText(text).width;
  const left = Math.round(align === "left" ? x : x - width);
  context.fillStyle = LABEL_BOX;
  context.fillRect(left - 3, Math.round(y - LABEL_HEIGHT / 2), Math.ceil(width) + 6, LABEL_HEIGHT);
  context.fillStyle = colour;
  context.textAlign = "left";
  context.textBaseline = "middle";
  context.fillText(text, left, Math.round(y) + 0.5);
}
