import type { Box } from "../../ui/box";

/** The smallest vertical gap between two pills. */
export const PILL_GAP_PX = 2;

export interface PillPlace {
  /** Where its price lies; null when the chart can't place it. */
  y: number | null;
  height: number;
  /** Of those that have no room the ones with the least weight go. */
  weight?: number;
}

/** From top to bottom, in pixels of the pane. */
export interface Band {
  top: number;
  bottom: number;
}

/**
 * The middle of each pill, in the order given; null for one whose price lies outside the pane. A pill that would cover
 * the one above it moves down, and one that would leave the pane pushes those above it up. They keep to the free band as
 * long as all have room there, and where even the pane is too low for all the least important are left out.
 */
export function layoutPriceLinePills(
  pills: readonly PillPlace[],
  paneHeight: number,
  free: Band = { top: 0, bottom: paneHeight },
): (number | null)[] {
  const places = new Array<number | null>(pills.length).fill(null);
  const byWeight = pills
    .map(({ y, height, weight = 0 }, at) => ({ y: y ?? Number.NaN, height, weight, at }))
    .filter(({ y }) => y >= 0 && y <= paneHeight && Number.isFinite(y))
    .sort((a, b) => b.weight - a.weight);
  let needed = byWeight.reduce((sum, { height }) => sum + height + PILL_GAP_PX, -PILL_GAP_PX);
  while (needed > paneHeight) needed -= (byWeight.pop()?.height ?? 0) + PILL_GAP_PX;

  const inside = byWeight.sort((a, b) => a.y - b.y || a.at - b.at);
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

/** What the buttons over a chart leave free of a column, above those at its lower and below those at its upper end. */
export function freeBand(controls: readonly Box[], { left, right }: Pick<Box, "left" | "right">, height: number): Band {
  const band = { top: 0, bottom: height };
  for (const box of controls) {
    if (box.left >= right || box.right <= left || box.top >= height) continue;
    if (box.top + box.bottom < height) band.top = Math.max(band.top, box.bottom);
    else band.bottom = Math.min(band.bottom, box.top);
  }
  return band;
}
