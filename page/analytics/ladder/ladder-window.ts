export const DOM_AGGREGATION_STEPS = [1, 2, 5, 10, 25, 50] as const;
export const DOM_ROW_HEIGHTS = [16, 20, 26] as const;
const FEWEST_ROWS = 5;
const DOM_MAX_VISIBLE_ROWS = 40;
/** So far beyond its end a ladder can be moved. */
const BEYOND = 4;

/** The rows of a ladder that are on the screen: the asks from the highest down, the spread, the bids from the best down. */
export interface LadderWindow {
  /** The first row; a part of it may be cut off at the top. */
  first: number;
  visible: number;
}

/** `offset` is by how many rows the spread stands below the middle. */
export function ladderWindow(
  askCount: number,
  bidCount: number,
  offset: number,
  height: number,
  rowHeight: number,
): LadderWindow {
  // The spread's row is a little higher than the others, for which one is left out.
  const fitting = Math.floor(Math.max(0, height - rowHeight) / rowHeight);
  const visible = Math.min(DOM_MAX_VISIBLE_ROWS, Math.max(FEWEST_ROWS, fitting));
  const last = Math.max(0, askCount + 1 + bidCount - visible);
  return { first: Math.min(last, Math.max(0, askCount - offset - Math.floor(visible / 2))), visible };
}

export function clampOffset(offset: number, askCount: number, bidCount: number): number {
  const most = Math.max(askCount, bidCount) + BEYOND;
  return Math.min(most, Math.max(-most, offset));
}
