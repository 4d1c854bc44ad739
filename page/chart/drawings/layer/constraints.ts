import type { Pixel } from "../place-drawing";

/** Angles in degrees: lines below `FLAT` become horizontal, lines above `STEEP` vertical, and all others diagonal. */
const FLAT = 22.5;
const STEEP = 67.5;

/**
 * Moves the pointer so that the line from the anchor to it is horizontal, vertical or diagonal, whichever is nearest.
 */
export function snapAngle(anchor: Pixel, pointer: Pixel): Pixel {
  const [dx, dy] = [pointer.x - anchor.x, pointer.y - anchor.y];
  const angle = (Math.atan2(Math.abs(dy), Math.abs(dx)) * 180) / Math.PI;
  if (angle < FLAT) return { x: pointer.x, y: anchor.y };
  if (angle > STEEP) return { x: anchor.x, y: pointer.y };
  const way = (Math.abs(dx) + Math.abs(dy)) / 2;
  return { x: anchor.x + Math.sign(dx) * way, y: anchor.y + Math.sign(dy) * way };
}

export function constrainSquare(anchor: Pixel, pointer: Pixel): Pixel {
  const [dx, dy] = [pointer.x - anchor.x, pointer.y - anchor.y];
  const side = Math.max(Math.abs(dx), Math.abs(dy));
  return { x: anchor.x + (dx < 0 ? -side : side), y: anchor.y + (dy < 0 ? -side : side) };
}

/** Limits a move to one axis: the one with the longer distance. */
export const lockAxis = ({ x, y }: Pixel): Pixel => (Math.abs(x) >= Math.abs(y) ? { x, y: 0 } : { x: 0, y });
