export const DOM_AGGREGATION_STEPS = [1, 2, 5, 10, 25, 50] as const;
export const DOM_ROW_HEIGHTS = [16, 20, 26] as const;
const FEWEST_ROWS = 5;
const DOM_MAX_VISIBLE_ROWS = 40;
/** The number of rows by which a ladder can be moved beyond its end. */
const BEYOND = 4;

/** The visible rows of a ladder. From the top, a ladder consists of the asks, the spread and the bids. */
export interface LadderWindow {
  /** The index of the first visible row. With a fraction, the top of that row is cut off. */
  first: number;
  visible: number;
}

/** Returns the visible rows. The row with the spread is `offset` rows below the middle of the visible part. */
export function ladderWindow(
  askCount: number,
  bidCount: number,
  offset: number,
  height: number,
  rowHeight: number,
): LadderWindow {
  // Reserve the height of one more row, because the row of the spread is slightly taller than the others.
  const fitting = Math.floor(Math.max(0, height - rowHeight) / rowHeight);
  const visible = Math.min(DOM_MAX_VISIBLE_ROWS, Math.max(FEWEST_ROWS, fitting));
  const last = Math.max(0, askCount + 1 + bidCount - visible);
  return { first: Math.min(last, Math.max(0, askCount - offset - Math.floor(visible / 2))), visible };
}

export function clampOffset(offset: number, askCount: number, bidCount: number): number {
  const most = Math.max(askCount, bidCount) + BEYOND;
  return Math.min(most, Math.max(-most, offset));
}
