export type Box = Pick<DOMRect, "left" | "right" | "top" | "bottom">;

/** Boxes that only touch at an edge don't meet. */
export const boxesMeet = (one: Box, other: Box): boolean =>
  one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom;
