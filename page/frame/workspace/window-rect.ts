import { clamp } from "../../state/numbers";

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Area {
  width: number;
  height: number;
}

export const FLOAT_MIN_WIDTH = 240;
export const FLOAT_MIN_HEIGHT = 160;
export const FLOAT_TITLE_BAR_HEIGHT = 30;

/**
 * Keeps a part of the window and of its title bar inside the workspace, so that the user can always move the window.
 */
export function clampRect(rect: Rect, area: Area): Rect {
  const width = Math.max(FLOAT_MIN_WIDTH, rect.width);
  const height = Math.max(FLOAT_MIN_HEIGHT, rect.height);
  return {
    width,
    height,
    x: clamp(rect.x, -(width - 120), Math.max(0, area.width - 80)),
    y: clamp(rect.y, 0, Math.max(0, area.height - FLOAT_TITLE_BAR_HEIGHT)),
  };
}

/** Moves the window until it is completely visible, and makes it smaller if necessary. */
export function within(
  rect: Rect,
  area: Area = { width: Number.POSITIVE_INFINITY, height: Number.POSITIVE_INFINITY },
): Rect {
  const width = Math.max(FLOAT_MIN_WIDTH, Math.min(rect.width, area.width));
  const height = Math.max(FLOAT_MIN_HEIGHT, Math.min(rect.height, area.height));
  return {
    width,
    height,
    x: Math.max(0, Math.min(rect.x, area.width - width)),
    y: Math.max(0, Math.min(rect.y, area.height - height)),
  };
}

export const isInside = ({ x, y, width, height }: Rect, area: Area) =>
  x >= 0 && y >= 0 && x + width <= area.width && y + height <= area.height;

/** The edges that a handle moves, for example "n" for the upper edge and "ne" for the upper and the right edge. */
export type Edges = "n" | "s" | "w" | "e" | "nw" | "ne" | "sw" | "se";

/** Returns the window after a drag. The opposite edge stays in place, even when the window has its minimum size. */
export function resizeRect(start: Rect, edges: Edges, dx: number, dy: number): Rect {
  const rect = { ...start };
  if (edges.includes("e")) rect.width = start.width + dx;
  if (edges.includes("s")) rect.height = start.height + dy;
  if (edges.includes("w")) {
    rect.width = Math.max(FLOAT_MIN_WIDTH, start.width - dx);
    rect.x = start.x + start.width - rect.width;
  }
  if (edges.includes("n")) {
    rect.height = Math.max(FLOAT_MIN_HEIGHT, start.height - dy);
    rect.y = start.y + start.height - rect.height;
  }
  return rect;
}
