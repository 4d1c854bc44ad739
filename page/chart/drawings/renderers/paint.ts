import type { Drawing } from "../drawing";
import type { PaneSize, Pixel } from "../place-drawing";
import type { DrawingState } from "./renderer";

type Canvas = CanvasRenderingContext2D;

export const LABEL_FONT = '11px "Cascadia Mono", Consolas, "SF Mono", Menlo, "DejaVu Sans Mono", monospace';

export const opacityOf = ({ opacity }: Drawing): number =>
  opacity === undefined ? 1 : Math.min(1, Math.max(0, opacity));

/**
 * Prepares the canvas with the drawing's colour, opacity and line style. `width` is used if the drawing has no width.
 */
export function takePen(canvas: Canvas, drawing: Drawing, width: number): void {
  canvas.globalAlpha = opacityOf(drawing);
  canvas.strokeStyle = drawing.color;
  canvas.lineWidth = drawing.width ?? width;
  canvas.lineCap = "butt";
  canvas.setLineDash(dashOf(drawing));
}

function dashOf({ lineStyle, width = 2 }: Drawing): number[] {
  if (lineStyle === "dashed") return [Math.max(4, 2 * width), Math.max(4, 2 * width)];
  return lineStyle === "dotted" ? [2, Math.max(3, 1.5 * width)] : [];
}

/** Draws only the visible part of a line. A dashed line that begins far outside would need millions of dashes. */
export function strokeLine(canvas: Canvas, from: Pixel, to: Pixel, size: PaneSize): void {
  const seen = seenPart(from, to, size, canvas.lineWidth);
  if (!seen) return;
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const dash = canvas.getLineDash().reduce((sum, part) => sum + part, 0);
  // Keep the dashes at the same places of the line while the chart is scrolled.
  canvas.lineDashOffset = dash > 0 ? (seen.from * Math.hypot(dx, dy)) % dash : 0;
  canvas.beginPath();
  canvas.moveTo(from.x + seen.from * dx, from.y + seen.from * dy);
  canvas.lineTo(from.x + seen.to * dx, from.y + seen.to * dy);
  canvas.stroke();
}

/**
 * Returns where the visible part of the line begins and ends, as shares of the line's length. Null if the line isn't
 * visible.
 */
function seenPart(from: Pixel, to: Pixel, size: PaneSize, margin: number): { from: number; to: number } | null {
  const part = { from: 0, to: 1 };
  const isInside = (start: number, end: number, limit: number) => {
    const way = end - start;
    if (way === 0) return start >= -margin && start <= limit + margin;
    const [one, other] = [(-margin - start) / way, (limit + margin - start) / way];
    part.from = Math.max(part.from, Math.min(one, other));
    part.to = Math.min(part.to, Math.max(one, other));
    return part.from < part.to;
  };
  return isInside(from.x, to.x, size.width) && isInside(from.y, to.y, size.height) ? part : null;
}

export function drawHandle(canvas: Canvas, { x, y }: Pixel, form: "rund" | "eckig" = "rund"): void {
  canvas.globalAlpha = 1;
  canvas.setLineDash([]);
  canvas.lineWidth = 1.5;
  canvas.fillStyle = "#131722";
  canvas.strokeStyle = "#2962ff";
  canvas.beginPath();
  if (form === "rund") canvas.arc(x, y, 5, 0, 2 * Math.PI);
  else canvas.rect(x - 4, y - 4, 8, 8);
  canvas.fill();
  canvas.stroke();
}

export function drawEndHandles(canvas: Canvas, points: readonly Pixel[], { selected, hover }: DrawingState): void {
  if (selected || hover) for (const point of points) drawHandle(canvas, point);
}

/** Returns the middle of a pixel. Between two pixels, a thin line would be blurred. */
export const sharp = (at: number): number => Math.round(at) + 0.5;
