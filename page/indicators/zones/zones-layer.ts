import { type Pane, SeriesLayer } from "../../chart/series-layer";
import type { ZoneSide } from "../../feeds/zones/liquidity-zones";
import type { ZonesSettings } from "../overlays/zones-store";
import type { ShownZone } from "./current-zones";

export interface DrawnZone extends ShownZone {
  /** Texts of its label, the longest first. */
  labels: readonly string[];
}

export interface DrawnZones {
  zones: readonly DrawnZone[];
  /** The largest of all. */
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
/** A wall that has just come may soon be gone. */
const FAINT_BELOW_MINUTES = 5;

const LABEL_FONT = '12px Consolas, "SF Mono", Menlo, "DejaVu Sans Mono", monospace';
const LABEL_HEIGHT = 18;
const LABEL_X = 6;
const LABEL_PADDING = 4;
const MOST_MOVES = 8;

export const createZonesLayer = () => new SeriesLayer<DrawnZones>({ paint: { bottom: paintBands, top: paintLabels } });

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

/** The largest zones choose their places first; the others go below them, or without. */
function paintLabels({ context, series, width, height }: Pane, { zones, genaueLinie, colours }: DrawnZones): void {
  context.font = LABEL_FONT;
  context.textAlign = "left";
  context.textBaseline = "middle";
  context.lineWidth = 1;
  const half = LABEL_HEIGHT / 2;
  const taken: number[] = [];
  for (const zone of zones) {
    if (!zone.isStrong) continue;
    const wanted = series.priceToCoordinate(genaueLinie && zone.kind === "book" ? zone.peakPrice : zone.price);
    if (wanted === null || wanted < half || wanted > height - half) continue;
    const text = zone.labels.find((label) => boxWidth(context, label) <= width / 2 - LABEL_X);
    const y = text && freePlace(wanted, taken);
    if (!text || !y || y > height - half) continue;
    taken.push(y);

    const box = [LABEL_X + 0.5, Math.round(y - half) + 0.5, Math.round(boxWidth(context, text)), LABEL_HEIGHT] as const;
    const opacity = isFaint(zone) ? 0.6 : 1;
    context.globalAlpha = 0.82 * opacity;
    context.fillStyle = colours.background;
    context.fillRect(...box);
    context.globalAlpha = opacity;
    context.strokeStyle = `rgba(${RGB[zone.side]},0.8)`;
    context.strokeRect(...box);
    context.fillStyle = colours.text;
    context.fillText(text, LABEL_X + LABEL_PADDING, Math.round(y) + 0.5);
  }
}

const boxWidth = (context: CanvasRenderingContext2D, text: string) =>
  context.measureText(text).width + 2 * LABEL_PADDING;

/** The middle of a label, moved down past those that stand there already; null when it would have to go too far. */
export function freePlace(wanted: number, taken: readonly number[]): number | null {
  let y = wanted;
  for (let moves = 0; moves <= MOST_MOVES; moves++) {
    const other = taken.find((middle) => Math.abs(middle - y) < LABEL_HEIGHT);
    if (other === undefined) return y;
    y = other + LABEL_HEIGHT + 1;
  }
  return null;
}
