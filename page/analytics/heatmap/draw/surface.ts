import type { TimeWindow } from "../view/heatmap-view";
import type { PriceRange } from "../view/price-range";

/** Where things stand on a heatmap, in CSS pixels. */
export interface Surface {
  context: CanvasRenderingContext2D;
  width: number;
  height: number;
  /** The heat, in the upper left corner. */
  heatW: number;
  heatH: number;
  xOf(ms: number): number;
  yOf(price: number): number;
  /** The nearest place at which a line one dot wide stays sharp. */
  sharp(place: number): number;
  /** One dot of the screen. */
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

/** Nothing that is drawn inside leaves the heat. */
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

/** A text that can be read on any heat; `x` is its left or right end, `y` its middle. */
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
