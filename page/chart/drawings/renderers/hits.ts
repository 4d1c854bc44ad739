import type { Drawing } from "../drawing";
import type { Pixel } from "../place-drawing";
import { type DrawingHitResult, type HitShape, MISS } from "./renderer";

/**
 * How near the pointer must be to select a line or a handle, in px. The value for handles is larger, so that a press
 * near the end of a line drags its handle, and not the whole line.
 */
export const DRAWING_HIT_TOLERANCE = 6;
export const HANDLE_HIT_TOLERANCE = 9;
/** How far an extended line continues outside of the pane, in px. */
const BEYOND = 200;
const FAR = 10_000;

export const bodyHit = (cursor: string): DrawingHitResult => ({ hit: true, what: "body", cursor });

export const horizontalHit: HitShape = (pointer, [line]) =>
  line && Math.abs(pointer.y - line.y) <= DRAWING_HIT_TOLERANCE ? bodyHit("ns-resize") : MISS;

export const verticalHit: HitShape = (pointer, [line]) =>
  line && Math.abs(pointer.x - line.x) <= DRAWING_HIT_TOLERANCE ? bodyHit("ew-resize") : MISS;

/** Tests only the line between the two points, even if the line is extended beyond them. */
export const segmentHit: HitShape = (pointer, [first, second]) =>
  first && second ? (endpointHandleHit(pointer, first, second) ?? lineHit(pointer, first, second)) : MISS;

export const rayHit: HitShape = (pointer, [first, second], _, { width }) =>
  first && second
    ? (endpointHandleHit(pointer, first, second) ?? lineHit(pointer, first, rayFarEnd(first, second, width)))
    : MISS;

export function endpointHandleHit(pointer: Pixel, first: Pixel, second: Pixel): DrawingHitResult | null {
  const [toFirst, toSecond] = [pointDistance(pointer, first), pointDistance(pointer, second)];
  const nearest = toFirst <= toSecond ? 0 : 1;
  if (Math.min(toFirst, toSecond) > HANDLE_HIT_TOLERANCE) return null;
  return { hit: true, what: nearest, griff: { zeit: nearest, preis: nearest }, cursor: "pointer" };
}

/**
 * Returns a point outside of the pane up to which the ray can be drawn. The ray begins at `first` and leads through
 * `second`.
 */
export function rayFarEnd(first: Pixel, second: Pixel, paneWidth: number): Pixel {
  const [dx, dy] = [second.x - first.x, second.y - first.y];
  if (dx === 0) return { x: second.x, y: dy >= 0 ? FAR : -FAR };
  return lineAt(first, second, dx > 0 ? paneWidth + BEYOND : -BEYOND);
}

/** Returns the left and the right end of a trendline. An extended end is outside of the pane. */
export function extendedEnds(
  first: Pixel,
  second: Pixel,
  { extendLeft, extendRight }: Pick<Drawing, "extendLeft" | "extendRight">,
  paneWidth: number,
): [Pixel, Pixel] {
  if (first.x === second.x) return [first, second];
  const [left, right] = first.x < second.x ? [first, second] : [second, first];
  return [
    extendLeft ? lineAt(first, second, -BEYOND) : left,
    extendRight ? lineAt(first, second, paneWidth + BEYOND) : right,
  ];
}

export function segmentDistance(pointer: Pixel, from: Pixel, to: Pixel): number {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const squared = dx * dx + dy * dy;
  const along = squared === 0 ? 0 : ((pointer.x - from.x) * dx + (pointer.y - from.y) * dy) / squared;
  const at = Math.min(Math.max(along, 0), 1);
  return pointDistance(pointer, { x: from.x + at * dx, y: from.y + at * dy });
}

export const pointDistance = (a: Pixel, b: Pixel): number => Math.hypot(a.x - b.x, a.y - b.y);

const lineHit = (pointer: Pixel, from: Pixel, to: Pixel) =>
  segmentDistance(pointer, from, to) <= DRAWING_HIT_TOLERANCE ? bodyHit("move") : MISS;

const lineAt = (first: Pixel, second: Pixel, x: number): Pixel => ({
  x,
  y: first.y + ((second.y - first.y) / (second.x - first.x)) * (x - first.x),
});
