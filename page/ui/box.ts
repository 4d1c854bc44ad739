export type Box = Pick<DOMRect, "left" | "right" | "top" | "bottom">;

/** Returns true if the boxes overlap. Boxes that only touch at an edge don't overlap. */
export const boxesMeet = (one: Box, other: Box): boolean =>
  one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom;
