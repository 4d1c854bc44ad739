import type { Drawing } from "../drawing";
import type { PaneSize } from "../place-drawing";
import type { Box } from "../placed-drawing";

/** The minimum distance between a toolbar and the edges of the chart, in px. */
const EDGE = 8;
/** The distance between a drawing and its toolbar, in px, so that the toolbar doesn't cover the drawing's handles. */
const GAP = 44;

/**
 * Returns the toolbar's place: above the drawing, or below it if there is no room above, but always inside the pane.
 */
export function toolbarPlace(
  box: Box,
  type: Drawing["type"],
  pane: PaneSize,
  own: PaneSize,
): { left: number; top: number } {
  const above = box.y - own.height - GAP;
  const top = above >= EDGE ? above : Math.min(box.y + box.h + GAP, pane.height - own.height - EDGE);
  // A horizontal line crosses the whole pane, and its label is on the right, so put the toolbar near the middle.
  const middle = type === "horizontal" ? Math.min(pane.width - 200, box.w * 0.55) : box.x + box.w / 2;
  return { left: within(middle - own.width / 2, pane.width - own.width), top: Math.max(EDGE, top) };
}

/** Returns true if a part of the drawing may be visible. That is always so for extended drawings. */
export function isInSight(box: Box, drawing: Omit<Drawing, "points">, pane: PaneSize): boolean {
  const { type, extendLeft, extendRight, fibExtendRight } = drawing;
  if (type === "ray" || extendLeft || extendRight || fibExtendRight) return true;
  return box.x <= pane.width && box.x + box.w >= 0 && box.y <= pane.height && box.y + box.h >= 0;
}

export const within = (at: number, room: number): number => Math.max(EDGE, Math.min(room - EDGE, at));
