import type { Box } from "../../ui/box";

/** The smallest vertical gap between two pills. */
export const PILL_GAP_PX = 2;

export interface PillPlace {
  /** The y coordinate of the line's price. Null if the chart has no coordinate for this price. */
  y: number | null;
  height: number;
  /** If there isn't enough room, the pills with the lowest weight are left out. Default: 0. */
  weight?: number;
}

/** A vertical range of the pane, in px from its top. */
export interface Band {
  top: number;
  bottom: number;
}

/**
 * Returns the y coordinate of each pill's middle, in the given order, or null for a pill that isn't shown. Pills that
 * would overlap move down, and at the lower edge they move up. If all pills fit into the range `free`, they stay within
 * it. If not even the whole pane has enough room, the least important pills are left out.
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

/**
 * Returns the free vertical range of a column of pills, between the controls that cover its upper and its lower end.
 */
export function freeBand(controls: readonly Box[], { left, right }: Pick<Box, "left" | "right">, height: number): Band {
  const band = { top: 0, bottom: height };
  for (const box of controls) {
    if (box.left >= right || box.right <= left || box.top >= height) continue;
    if (box.top + box.bottom < height) band.top = Math.max(band.top, box.bottom);
    else band.bottom = Math.min(band.bottom, box.top);
  }
  return band;
}
