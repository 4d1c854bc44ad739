import type { Drawing } from "../drawing";
import type { PaneSize } from "../place-drawing";
import type { Box } from "../placed-drawing";

/** Kept free at the edges of the chart. */
const EDGE = 8;
/** Between a drawing and its toolbar, so that its handles stay free. */
const GAP = 44;

/** Above the drawing, below it where there is no room, and inside the pane in any case. */
export function toolbarPlace(
  box: Box,
  type: Drawing["type"],
  pane: PaneSize,
  own: PaneSize,
): { left: number; top: number } {
  const above = box.y - own.height - GAP;
  const top = above >= EDGE ? above : Math.min(box.y + box.h + GAP, pane.height - own.height - EDGE);
  // A level crosses the whole pane, and its label stands at the right.
  const middle = type === "horizontal" ? Math.min(pane.width - 200, box.w * 0.55) : box.x + box.w / 2;
  return { left: within(middle - own.width / 2, pane.width - own.width), top: Math.max(EDGE, top) };
}

/** Whether anything of a drawing can be in view; one that goes on beyond its points always counts. */
export function isInSight(box: Box, drawing: Omit<Drawing, "points">, pane: PaneSize): boolean {
  const { type, extendLeft, extendRight, fibExtendRight } = drawing;
  if (type === "ray" || extendLeft || extendRight || fibExtendRight) return true;
  return box.x <= pane.width && box.x + box.w >= 0 && box.y <= pane.height && box.y + box.h >= 0;
}

export const within = (at: number, room: number): number => Math.max(EDGE, Math.min(room - EDGE, at));
