import type { Drawing } from "../drawing";
import type { Pixel } from "../place-drawing";
import { type DrawingHitResult, type HitShape, MISS } from "./renderer";

/** In pixels. A handle is caught from further away: it is what a resize aims at. */
export const DRAWING_HIT_TOLERANCE = 6;
export const HANDLE_HIT_TOLERANCE = 9;
/** How far a line that goes on runs beyond the pane. */
const BEYOND = 200;
const FAR = 10_000;

export const bodyHit = (cursor: string): DrawingHitResult => ({ hit: true, what: "body", cursor });

export const horizontalHit: HitShape = (pointer, [line]) =>
  line && Math.abs(pointer.y - line.y) <= DRAWING_HIT_TOLERANCE ? bodyHit("ns-resize") : MISS;

export const verticalHit: HitShape = (pointer, [line]) =>
  line && Math.abs(pointer.x - line.x) <= DRAWING_HIT_TOLERANCE ? bodyHit("ew-resize") : MISS;

/** Of the segment between the points alone, also where the line goes on. */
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

/** Where a ray has left the pane. */
export function rayFarEnd(first: Pixel, second: Pixel, paneWidth: number): Pixel {
  const [dx, dy] = [second.x - first.x, second.y - first.y];
  if (dx === 0) return { x: second.x, y: dy >= 0 ? FAR : -FAR };
  return lineAt(first, second, dx > 0 ? paneWidth + BEYOND : -BEYOND);
}

/** The ends of a trendline that may go on beyond the pane; either point can be the left one. */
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
