/** The smallest vertical gap between two pills. */
export const PILL_GAP_PX = 2;

export interface PillPlace {
  /** Where its price lies; null when the chart can't place it. */
  y: number | null;
  height: number;
}

/**
 * The middle of each pill, in the order given; null for one that lies outside the pane. A pill that would cover the one
 * above it moves down.
 */
export function layoutPriceLinePills(pills: readonly PillPlace[], paneHeight: number): (number | null)[] {
  const places = new Array<number | null>(pills.length).fill(null);
  const inside = pills
    .map(({ y, height }, at) => ({ y: y ?? Number.NaN, height, at }))
    .filter(({ y }) => y >= 0 && y <= paneHeight && Number.isFinite(y))
    .sort((a, b) => a.y - b.y);
  let free = Number.NEGATIVE_INFINITY;
  for (const { y, height, at } of inside) {
    // One at the very top is pushed in whole.
    const place = Math.max(y, free, height / 2);
    free = place + height + PILL_GAP_PX;
    if (place + height <= paneHeight) places[at] = place;
  }
  return places;
}
