/** The smallest vertical gap between two pills. */
export const PILL_GAP_PX = 2;

export interface PillPlace {
  /** Where its price lies; null when the chart can't place it. */
  y: number | null;
  height: number;
}

/** From top to bottom, in pixels of the pane. */
export interface Band {
  top: number;
  bottom: number;
}

/**
 * The middle of each pill, in the order given; null for one whose price lies outside the pane. A pill that would cover
 * the one above it moves down, and one that would leave the pane pushes those above it up. They keep to the free band as
 * long as all have room there, and where even the pane is too low for all the lowest are left out.
 */
export function layoutPriceLinePills(
  pills: readonly PillPlace[],
  paneHeight: number,
  free: Band = { top: 0, bottom: paneHeight },
): (number | null)[] {
  const places = new Array<number | null>(pills.length).fill(null);
  const inside = pills
    .map(({ y, height }, at) => ({ y: y ?? Number.NaN, height, at }))
    .filter(({ y }) => y >= 0 && y <= paneHeight && Number.isFinite(y))
    .sort((a, b) => a.y - b.y);
  let needed = inside.reduce((sum, { height }) => sum + height + PILL_GAP_PX, -PILL_GAP_PX);
  while (needed > paneHeight) needed -= (inside.pop()?.height ?? 0) + PILL_GAP_PX;

  const { top, bottom } = needed <= free.bottom - free.top ? free : { top: 0, bottom: paneHeight };
  let edge = top;
  for (const pill of inside) {
    pill.y = Math.max(pill.y, edge + pill.height / 2);
    edge = pill.y + pill.height / 2 + PILL_GAP_PX;
  }
  edge = bottom;
  for (const { y, height, at } of inside.reverse()) {
    const place = Math.min(y, edge - height / 2);
    places[at] = place;
    edge = place - height / 2 - PILL_GAP_PX;
  }
  return places;
}
