import { hexToRgba } from "../../chart-look";
import type { Drawing } from "../drawing";
import type { PaneSize, Pixel } from "../place-drawing";
import { bodyHit, DRAWING_HIT_TOLERANCE, HANDLE_HIT_TOLERANCE, pointDistance } from "./hits";
import { drawHandle, sharp, takePen } from "./paint";
import { type DrawingRenderer, type DrawingState, type Grip, type HitShape, MISS } from "./renderer";

export const RECTANGLE_FILL_OPACITY = 0.13;

interface BoxHandle extends Pixel {
  griff: Grip;
  form: "rund" | "eckig";
}

export const rectangle: DrawingRenderer = {
  hit: hitRectangle,
  draw(canvas, [first, second], { drawing, selected, hover }) {
    if (!first || !second) return;
    const [left, top] = [sharp(Math.min(first.x, second.x)), sharp(Math.min(first.y, second.y))];
    const width = sharp(Math.max(first.x, second.x)) - left;
    const height = sharp(Math.max(first.y, second.y)) - top;
    takePen(canvas, drawing, selected ? 2.5 : 1.5);
    canvas.fillStyle = fillOf(drawing);
    canvas.fillRect(left, top, width, height);
    canvas.strokeRect(left, top, width, height);
    if (selected || hover) for (const handle of boxHandles(first, second)) drawHandle(canvas, handle, handle.form);
  },
};

const fillOf = ({ color, fillColor = color, fillOpacity = RECTANGLE_FILL_OPACITY }: Drawing) =>
  hexToRgba(fillColor, fillOpacity);

/**
 * Returns the handles: first the corners, then the middles of the edges. The handle of an edge moves only that edge.
 */
export function boxHandles(first: Pixel, second: Pixel): BoxHandle[] {
  const [x, y] = [(first.x + second.x) / 2, (first.y + second.y) / 2];
  return [
    { x: first.x, y: first.y, griff: { zeit: 0, preis: 0 }, form: "rund" },
    { x: second.x, y: second.y, griff: { zeit: 1, preis: 1 }, form: "rund" },
    { x: first.x, y: second.y, griff: { zeit: 0, preis: 1 }, form: "rund" },
    { x: second.x, y: first.y, griff: { zeit: 1, preis: 0 }, form: "rund" },
    { x, y: first.y, griff: { zeit: null, preis: 0 }, form: "eckig" },
    { x, y: second.y, griff: { zeit: null, preis: 1 }, form: "eckig" },
    { x: first.x, y, griff: { zeit: 0, preis: null }, form: "eckig" },
    { x: second.x, y, griff: { zeit: 1, preis: null }, form: "eckig" },
  ];
}

function hitRectangle(
  pointer: Pixel,
  [first, second]: readonly Pixel[],
  _: DrawingState,
  { width, height }: PaneSize,
): ReturnType<HitShape> {
  if (!first || !second) return MISS;
  // If no edge is in view, the rectangle covers the whole chart. Then each press would move it instead of the chart.
  if (isAround(first.x, second.x, width) && isAround(first.y, second.y, height)) return MISS;
  let nearest: BoxHandle | null = null;
  let distance = HANDLE_HIT_TOLERANCE;
  for (const handle of boxHandles(first, second)) {
    const away = pointDistance(pointer, handle);
    if (away > distance || (nearest && away === distance)) continue;
    [nearest, distance] = [handle, away];
  }
  if (nearest) {
    const { zeit, preis } = nearest.griff;
    const what = zeit !== null && zeit === preis ? zeit : "griff";
    return { hit: true, what, griff: nearest.griff, cursor: handleCursor(nearest, first, second) };
  }
  const isWithin = (at: number, one: number, other: number) =>
    at >= Math.min(one, other) - DRAWING_HIT_TOLERANCE && at <= Math.max(one, other) + DRAWING_HIT_TOLERANCE;
  const isInside = isWithin(pointer.x, first.x, second.x) && isWithin(pointer.y, first.y, second.y);
  return isInside ? bodyHit("move") : MISS;
}

const isAround = (one: number, other: number, size: number) => Math.min(one, other) < 0 && Math.max(one, other) > size;

function handleCursor({ x, y, griff }: BoxHandle, first: Pixel, second: Pixel): string {
  if (griff.zeit === null) return "ns-resize";
  if (griff.preis === null) return "ew-resize";
  const [isLeft, isTop] = [x <= Math.min(first.x, second.x) + 0.5, y <= Math.min(first.y, second.y) + 0.5];
  return isLeft === isTop ? "nwse-resize" : "nesw-resize";
}
