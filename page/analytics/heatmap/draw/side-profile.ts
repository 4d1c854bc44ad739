import { formatUsdShort } from "../../../ui/format";
import type { PriceRange } from "../view/price-range";
import { priceOfRow } from "./heat-grid";
import { drawLabel, type Surface } from "./surface";

/** A price zone with large orders, and its label. */
export interface ZoneLabel {
  preis: number;
  seite: "bid" | "ask";
  /** The parts of the label, the most important first. If there is no room, the last parts are left out. */
  words: readonly string[];
}

/** The current orders of the book, drawn as bars to the right of the heatmap. */
export interface HeatProfile {
  width: number;
  /** The value in dollars of the orders in each row. The row with the lowest price comes first. */
  bids: Float64Array;
  asks: Float64Array;
  /** The price range that all rows cover together. */
  prices: PriceRange;
  mid: number | null;
  zonenLabels?: readonly ZoneLabel[] | undefined;
  /** True if the feed has stopped. The profile then shows the last known orders. */
  isOld?: boolean;
}

const BID = "rgba(34,197,94,0.85)";
const ASK = "rgba(239,68,68,0.85)";
const LABEL_COLOURS = { bid: "rgba(187,247,208,0.98)", ask: "rgba(254,202,202,0.98)" } as const;
const LABEL_ROOM = 12;
const EDGE = 6;
const MOST_LABELS = 3;

/**
 * Draws the bars of the current orders to the right of the heatmap. Returns the vertical positions of the zone labels,
 * so that other texts can avoid them.
 */
export function drawSideProfile(surface: Surface, profile: HeatProfile): readonly number[] {
  const { context, width, height, heatW, heatH, yOf, sharp, hairline } = surface;
  const { bids, asks, mid, zonenLabels, isOld } = profile;
  context.fillStyle = "rgba(255,255,255,0.14)";
  context.fillRect(sharp(heatW) - hairline / 2, 0, hairline, height);

  const largest = Math.max(largestOf(bids), largestOf(asks));
  context.globalAlpha = isOld ? 0.35 : 1;
  let names: readonly number[] = [];
  if (largest > 0) {
    context.save();
    context.beginPath();
    context.rect(heatW, 0, width - heatW, heatH);
    context.clip();
    drawBars(surface, profile, bids, largest, BID);
    drawBars(surface, profile, asks, largest, ASK);
    context.restore();
  }
  const y = mid === null || isOld ? -1 : yOf(mid);
  if (y >= 0 && y <= heatH) {
    context.fillStyle = "#ffffff";
    context.fillRect(heatW, sharp(y) - 0.5, width - heatW, 1);
  }
  if (largest > 0) {
    if (zonenLabels) names = drawZoneLabels(surface, zonenLabels);
    else drawLargestRows(surface, profile, largest);
  }
  context.globalAlpha = 1;
  return names;
}

function drawBars(
  { context, heatW, yOf }: Surface,
  { width, prices }: HeatProfile,
  values: Float64Array,
  largest: number,
  colour: string,
): void {
  const bottom = yOf(prices.low);
  const rowH = (bottom - yOf(prices.high)) / values.length;
  context.fillStyle = colour;
  context.beginPath();
  for (let row = 0; row < values.length; row++) {
    const value = values[row] as number;
    if (value > 0) context.rect(heatW + 3, bottom - (row + 1) * rowH, (value / largest) * (width - 8), rowH + 0.35);
  }
  context.fill();
}

/**
 * Draws as many labels as there is room for, and leaves out the least important ones. Each label is as near to its
 * price as possible, but the labels stay in the order of their prices.
 */
function drawZoneLabels(surface: Surface, labels: readonly ZoneLabel[]): readonly number[] {
  const { context, width, heatW, heatH, yOf } = surface;
  const room = Math.max(width - heatW, 0.3 * width) - 8;
  const shown = labels
    .filter(({ preis }) => yOf(preis) >= EDGE && yOf(preis) <= heatH - EDGE)
    .slice(0, Math.floor((heatH - 2 * EDGE) / LABEL_ROOM) + 1)
    .sort((one, other) => other.preis - one.preis);
  const placed = apart(
    shown.map(({ preis }) => yOf(preis)),
    heatH - EDGE,
  );
  for (const [at, { seite, words }] of shown.entries()) {
    const y = placed[at] as number;
    let text = words.join(" · ");
    for (let count = words.length - 1; count > 0 && context.measureText(text).width > room; count--)
      text = words.slice(0, count).join(" · ");
    const left = Math.max(0, Math.min(heatW + 5, width - context.measureText(text).width - 8));
    drawLabel(surface, text, left, y, { colour: LABEL_COLOURS[seite] });
  }
  return placed;
}

/**
 * Moves overlapping labels apart, and keeps their order. `places` are the vertical positions of the labels from top to
 * bottom, and `end` is the lowest allowed position.
 */
export function apart(places: readonly number[], end: number): number[] {
  const kept = [...places];
  for (let at = 1; at < kept.length; at++)
    kept[at] = Math.max(kept[at] as number, (kept[at - 1] as number) + LABEL_ROOM);
  let most = end;
  for (let at = kept.length - 1; at >= 0; at--) {
    kept[at] = Math.min(kept[at] as number, most);
    most = (kept[at] as number) - LABEL_ROOM;
  }
  return kept;
}

function drawLargestRows(surface: Surface, { bids, asks, prices }: HeatProfile, largest: number): void {
  const { heatW, heatH, yOf } = surface;
  const rows = bids.length;
  const apart = Math.max(2, Math.floor(rows / 14));
  const usdAt = (row: number) => Math.max(bids[row] ?? 0, asks[row] ?? 0);
  const taken: number[] = [];
  while (taken.length < MOST_LABELS) {
    let best = -1;
    for (let row = 0; row < rows; row++)
      if (usdAt(row) > Math.max(0.35 * largest, usdAt(best)) && taken.every((other) => Math.abs(other - row) >= apart))
        best = row;
    if (best < 0) return;
    taken.push(best);
    const y = yOf(priceOfRow(best, prices, rows));
    if (y >= EDGE && y <= heatH - EDGE) drawLabel(surface, formatUsdShort(usdAt(best)), heatW + 6, y);
  }
}

function largestOf(values: Float64Array): number {
  let largest = 0;
  for (const value of values) if (value > largest) largest = value;
  return largest;
}
