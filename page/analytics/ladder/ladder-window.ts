export const DOM_AGGREGATION_STEPS = [1, 2, 5, 10, 25, 50] as const;
export const DOM_ROW_HEIGHTS = [16, 20, 26] as const;
const FEWEST_ROWS = 5;
const DOM_MAX_VISIBLE_ROWS = 40;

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

/**
 * Returns the offset that the visible rows have. It differs from the wanted offset if the ladder has reached its end: a
 * ladder that was moved further would not react until it has been moved back by as much.
 */
export const reachedOffset = (askCount: number, { first, visible }: LadderWindow): number =>
  askCount - first - Math.floor(visible / 2);
