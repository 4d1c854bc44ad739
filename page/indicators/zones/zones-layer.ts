import type { Pane } from "../../chart/pane";
import { SeriesLayer } from "../../chart/series-layer";
import { textBox } from "../../chart/texts/paint-texts";
import { PriceOrder } from "../../chart/texts/price-order";
import type { TextRoom } from "../../chart/texts/text-room";
import type { ZoneSide } from "../../feeds/zones/zone";
import type { Box } from "../../ui/box";
import type { ZonesSettings } from "../overlays/zones-store";
import type { ShownZone } from "./current-zones";

export interface DrawnZone extends ShownZone {
  /** The possible texts for the zone's label, the longest first. The first text that fits is shown. */
  labels: readonly string[];
}

export interface DrawnZones {
  zones: readonly DrawnZone[];
  /** The size of the largest zone in USD. */
  maxUsd: number;
  style: ZonesSettings["style"];
  genaueLinie: boolean;
  colours: { text: string; background: string };
}

const RGB: Readonly<Record<ZoneSide, string>> = {
  bid: "34,197,94",
  ask: "239,68,68",
  liq_long: "245,158,11",
  liq_short: "245,158,11",
};
const LEAST_OPACITY = 0.06;
const MOST_OPACITY = 0.2;
const LEAST_BAND_PX = 2;
const FAINT = 0.35;
/** Zones whose orders are younger than this are drawn pale, because new large orders often disappear quickly. */
const FAINT_BELOW_MINUTES = 5;

const LABEL_FONT = '12px Consolas, "SF Mono", Menlo, "DejaVu Sans Mono", monospace';
const LABEL_HEIGHT = 18;
const LABEL_X = 6;
const MOST_AWAY = 3 * LABEL_HEIGHT;

interface PlacedLabel {
  side: ZoneSide;
  /** The y position of the zone's price, in px. */
  y: number;
  box: Box;
}

export function createZonesLayer() {
  let last: readonly PlacedLabel[] = [];
  return new SeriesLayer<DrawnZones>({
    paint: { bottom: paintBands },
    texts: {
      rank: "zones",
      write(room, pane, zones) {
        last = writeLabels(room, pane, zones, last);
      },
    },
  });
}

const isFaint = ({ isStrong, standMinutes }: ShownZone) =>
  !isStrong || (standMinutes !== null && standMinutes < FAINT_BELOW_MINUTES);

function paintBands(pane: Pane, { zones, maxUsd, style, genaueLinie }: DrawnZones): void {
  const { context, series, width, height } = pane;
  for (const zone of zones) {
    const top = series.priceToCoordinate(zone.priceHigh);
    const bottom = series.priceToCoordinate(zone.priceLow);
    if (top === null || bottom === null || bottom < 0 || top > height) continue;
    const isExact = genaueLinie && zone.kind === "book";
    const opacity = (part: number) => `rgba(${RGB[zone.side]},${part * (isFaint(zone) ? FAINT : 1)})`;
    const fill = LEAST_OPACITY + (MOST_OPACITY - LEAST_OPACITY) * (zone.notionalUsd / maxUsd);
    if (style === "areas") {
      context.fillStyle = opacity(isExact ? fill / 2 : fill);
      context.fillRect(0, top, width, Math.max(LEAST_BAND_PX, bottom - top));
    }
    if (isExact) paintLine(pane, zone.peakPrice, opacity(0.95), isFaint(zone) ? 1 : 2);
    else if (style === "areas") paintLine(pane, zone.price, opacity(Math.min(0.55, fill + 0.25)), 1);
    else paintLine(pane, zone.price, opacity(0.85), 1, zone.kind === "liquidation" ? [4, 3] : []);
  }
}

function paintLine(
  { context, series, width }: Pane,
  price: number,
  color: string,
  lineWidth: number,
  dash: number[] = [],
): void {
  const y = series.priceToCoordinate(price);
  if (y === null) return;
  context.strokeStyle = color;
  context.lineWidth = lineWidth;
  context.setLineDash(dash);
  context.beginPath();
  context.moveTo(0, y);
  context.lineTo(width, y);
  context.stroke();
}

/**
 * Writes the labels of the highlighted zones, the largest zone first. If a label's place is taken, the label moves to
 * the right, up or down, and avoids the candles if possible. A label keeps its last place while it can, so that a
 * changing price doesn't make it jump.
 */
export function writeLabels(
  room: TextRoom,
  { context, series, width }: Pick<Pane, "context" | "series" | "width">,
  { zones, genaueLinie, colours }: Pick<DrawnZones, "zones" | "genaueLinie" | "colours">,
  before: readonly PlacedLabel[],
): PlacedLabel[] {
  const written: PlacedLabel[] = [];
  const order = new PriceOrder();
  for (const zone of zones) {
    if (!zone.isStrong) continue;
    const y = series.priceToCoordinate(genaueLinie && zone.kind === "book" ? zone.peakPrice : zone.price);
    if (y === null) continue;
    const look = {
      font: LABEL_FONT,
      colour: colours.text,
      opacity: isFaint(zone) ? 0.6 : 1,
      plate: { colour: colours.background, opacity: 0.82, border: `rgba(${RGB[zone.side]},0.8)` },
    };
    const labels = zone.labels.flatMap((text) => {
      const box = textBox(context, text, look, { x: LABEL_X, y, height: LABEL_HEIGHT });
      return box.right <= width / 2 ? [{ text, box }] : [];
    });
    const placed = labels.map(({ text, box }) => {
      const kept = keptPlace(room, box, zone.side, before);
      const places = [...kept, ...room.rightwards(box, 2), ...room.aboveOrBelow(box, 1, MOST_AWAY)];
      return { text, places: places.filter((place) => place.right <= width / 2 && order.allows(y, place)) };
    });
    const isEmpty = (box: Box) => !room.ground.hasCandle(box);
    const write = (isWanted: (box: Box) => boolean) => {
      for (const { text, places } of placed) {
        const box = room.write(text, look, places.filter(isWanted));
        if (box) return box;
      }
      return null;
    };
    const box = write(isEmpty) ?? write(() => true);
    if (!box) continue;
    written.push({ side: zone.side, y, box });
    order.note(y, box);
  }
  return written;
}

/**
 * Returns the place where the zone's label was written last, so that the label doesn't jump. Returns an empty list if
 * that place is unknown or too far away, or if `wanted`, the place at the zone's price, is free.
 */
function keptPlace(room: TextRoom, wanted: Box, side: ZoneSide, before: readonly PlacedLabel[]): Box[] {
  // Zones have no ids, and their prices change. So the nearest earlier label of the same side counts as this zone's.
  const away = ({ y }: PlacedLabel) => Math.abs(y - (wanted.top + wanted.bottom) / 2);
  const [last] = before.filter((label) => label.side === side).sort((a, b) => away(a) - away(b));
  const distance = (label: PlacedLabel) => Math.abs(label.box.top - wanted.top);
  if (!last || distance(last) > MOST_AWAY) return [];
  if (room.isFree(wanted) && !before.some((label) => label !== last && distance(label) < LABEL_HEIGHT)) return [];
  const { left, top, bottom } = last.box;
  return [{ left, right: left + wanted.right - wanted.left, top, bottom }];
}
