import type { CandleSeries } from "../../chart/kit";
import { readableOn, TEXT_CONTRAST } from "../../chart/readable-colour";
import type { Candle } from "../../state/types";
import { formatShort, formatUsdShort } from "../../ui/format";
import type { OrderflowUnit } from "../source/orderflow-store";
import { formatVolume } from "../source/volume-format";
import type { FootprintAnalysis, FootprintBucket } from "./footprint-candle";

export interface FootprintColours {
  background: string;
  /** The colour of the numbers. */
  ink: string;
  /** The colour of rising candles. `bear` is the colour of falling candles. */
  bull: string;
  bear: string;
}

export type Canvas2D = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

/** Where and how to paint the footprint of one candle. */
export interface Column {
  context: Canvas2D;
  series: CandleSeries;
  /** The height of the chart's pane. */
  height: number;
  /** The horizontal centre of the column. */
  x: number;
  width: number;
  /** True if each band shows its sells and buys with numbers. False if it only has the colour of the larger side. */
  hasNumbers: boolean;
  unit: OrderflowUnit;
  colours: FootprintColours;
  /** The size of a device pixel in CSS pixels. Edges are placed on whole device pixels, so that they are sharp. */
  pixel: number;
}

/** The space between a row's left half (sells) and right half (buys), and between two rows, in px. */
const GAP = 1;
/** The free space beside a number, left and right together, in px. */
const PADDING = 3;
const ROOMY_HALF = 32;
export const NUMBERS_FROM_HEIGHT = 11;

const SELL = "rgb(239,68,68)";
const BUY = "rgb(34,197,94)";
const NEUTRAL = "rgb(148,163,184)";
const FAMILY = 'Consolas, "SF Mono", Menlo, monospace';
const FONTS = { normal: `10px ${FAMILY}`, bold: `bold 10px ${FAMILY}` };
const SMALL_FONTS = { normal: `9px ${FAMILY}`, bold: `bold 9px ${FAMILY}` };

/**
 * Returns the opacity of a price band. `share` is its volume or delta relative to the candle's largest one, from 0 to
 * 1.
 */
const opacity = (share: number) => 0.1 + 0.32 * share;

/** Paints a dash in place of the numbers, for a candle whose trades aren't all known. */
export function paintEmptyMark({ context, series, x, width, colours }: Column, { low, high }: Candle): void {
  const middle = series.priceToCoordinate((low + high) / 2);
  const colour = readableOn(colours.background, NEUTRAL, TEXT_CONTRAST);
  if (middle !== null) write(context, "–", x, middle, width, colour, FONTS.normal);
}

export function paintFootprint(place: Column, bar: Candle, footprint: FootprintAnalysis): void {
  const column = besideCandle(place, bar);
  const { context, series, height, x, width, hasNumbers } = column;
  const { buckets } = footprint;
  const paintBucket = hasNumbers ? paintSides : paintDelta;
  context.letterSpacing = hasNumbers ? spacingIn(column) : "0px";
  let end = Number.NEGATIVE_INFINITY;
  for (let at = 0; at < buckets.length; at++) {
    const { priceLow, priceHigh } = buckets[at] as FootprintBucket;
    const [one, other] = [series.priceToCoordinate(priceHigh), series.priceToCoordinate(priceLow)];
    if (one === null || other === null) continue;
    const top = snap(Math.min(one, other), column);
    const bottom = snap(Math.max(one, other), column);
    if (bottom - top < 2 || bottom < 0 || top > height) continue;
    paintBucket(column, footprint, at, top, bottom - top - GAP);
    end = Math.max(end, bottom);
  }
  context.letterSpacing = "0px";
  if (!hasNumbers || end < 0 || end + 12 >= height) return;
  const [delta, text] = deltaIn(column.unit, footprint);
  const colour = readableOn(column.colours.background, colourOf(delta), TEXT_CONTRAST);
  write(context, text, x, end + 7, width, colour, SMALL_FONTS.bold);
}

/** Returns the candle's delta and its text, in the unit of the numbers in the price bands. */
function deltaIn(unit: OrderflowUnit, { buckets, totalDelta }: FootprintAnalysis): [delta: number, text: string] {
  const isUsd = unit === "usd";
  const delta = isUsd ? buckets.reduce((sum, bucket) => sum + bucket.delta * bucket.priceMid, 0) : totalDelta;
  return [delta, `Δ${delta > 0 ? "+" : ""}${(isUsd ? formatUsdShort : formatShort)(delta, 2)}`];
}

/**
 * Paints a slim candle at the column's left edge, because a footprint can't be read on top of a normal candle. Returns
 * the column without the space that the candle needs.
 */
function besideCandle(place: Column, { open, high, low, close }: Candle): Column {
  const { context, series } = place;
  // A column with numbers has free space to its left for the slim candle. A column without numbers becomes narrower.
  const slim = place.hasNumbers ? 4 : place.width >= 12 ? 3 : place.width >= 5 ? 2 : 0;
  const taken = place.hasNumbers ? 0 : slim;
  const column = { ...place, x: place.x + taken / 2, width: place.width - taken };
  const [top, bottom] = [series.priceToCoordinate(high), series.priceToCoordinate(low)];
  const [from, to] = [series.priceToCoordinate(open), series.priceToCoordinate(close)];
  if (top === null || bottom === null || from === null || to === null) return column;
  const left = snap(column.x - column.width / 2, column);
  const { background, bull, bear } = column.colours;
  fill(context, background, 1, left - taken, top - 1, place.width, bottom - top + 2);
  if (slim === 0) return column;
  const colour = close >= open ? bull : bear;
  fill(context, colour, 1, left - slim + (slim >> 1) - 1, top, 1, bottom - top);
  fill(context, colour, 1, left - slim, Math.min(from, to), slim - 1, Math.max(1, Math.abs(from - to)));
  return column;
}

const halfOf = (column: Column) => snap((column.width - GAP) / 2, column);
const fontsIn = (half: number) => (half >= ROOMY_HALF ? FONTS : SMALL_FONTS);

/**
 * Returns the letter spacing at which a number of four characters just fits. All numbers of the column use this
 * spacing, so that they look alike.
 */
function spacingIn(column: Column): string {
  const half = halfOf(column);
  column.context.font = fontsIn(half).normal;
  const room = half - PADDING - column.context.measureText("000k").width;
  return `${Math.min(0, room / 4)}px`;
}

/** Paints one price band of a candle: the volume sold on the left, and the volume bought on the right. */
function paintSides(column: Column, footprint: FootprintAnalysis, at: number, top: number, height: number) {
  const { context } = column;
  const { buckets, maxSideVol, bidImb, askImb, pocIdx } = footprint;
  const { bidVol, askVol, priceMid } = buckets[at] as FootprintBucket;
  const left = snap(column.x - column.width / 2, column);
  const half = halfOf(column);
  const right = left + half + GAP;
  fill(context, SELL, opacity(askVol / maxSideVol), left, top, half, height);
  fill(context, BUY, opacity(bidVol / maxSideVol), right, top, half, height);
  if (askImb[at]) frame(context, SELL, 0.95, left, top, half, height);
  if (bidImb[at]) frame(context, BUY, 0.95, right, top, half, height);
  if (at === pocIdx) frame(context, column.colours.ink, 0.45, left, top, 2 * half + GAP, height);
  // Rounding to device pixels makes some of a candle's bands up to one device pixel lower than the others.
  if (height + GAP + column.pixel <= NUMBERS_FROM_HEIGHT) return;
  const { unit, colours } = column;
  const y = top + height / 2;
  const most = half - PADDING;
  const isRoomy = half >= ROOMY_HALF;
  // In a narrow column, leave out the dollar sign to save space.
  const from = unit === "usd" && !isRoomy ? 1 : 0;
  const sells = formatVolume(askVol, priceMid, unit, 2).slice(from);
  const buys = formatVolume(bidVol, priceMid, unit, 2).slice(from);
  const { normal, bold } = fontsIn(half);
  write(context, sells, left + half / 2, y, most, colours.ink, askImb[at] ? bold : normal);
  write(context, buys, right + half / 2, y, most, colours.ink, bidImb[at] ? bold : normal);
}

function paintDelta(column: Column, footprint: FootprintAnalysis, at: number, top: number, height: number) {
  const { context } = column;
  const { buckets, maxAbsDelta, pocIdx } = footprint;
  const { delta } = buckets[at] as FootprintBucket;
  const left = snap(column.x - column.width / 2, column);
  const width = Math.max(column.pixel, snap(column.width, column));
  fill(context, colourOf(delta), opacity(delta === 0 ? 0 : Math.abs(delta) / maxAbsDelta), left, top, width, height);
  if (at === pocIdx) frame(context, column.colours.ink, 0.45, left, top, width, height);
}

const colourOf = (delta: number) => (delta > 0 ? BUY : delta < 0 ? SELL : NEUTRAL);

const snap = (place: number, { pixel }: Column) => Math.round(place / pixel) * pixel;

function fill(context: Canvas2D, colour: string, alpha: number, x: number, y: number, width: number, height: number) {
  context.globalAlpha = alpha;
  context.fillStyle = colour;
  context.fillRect(x, y, width, height);
  context.globalAlpha = 1;
}

function frame(context: Canvas2D, colour: string, alpha: number, x: number, y: number, width: number, height: number) {
  context.globalAlpha = alpha;
  context.strokeStyle = colour;
  context.lineWidth = 1;
  context.strokeRect(x + 0.5, y + 0.5, width - 1, height - 1);
  context.globalAlpha = 1;
}

function write(context: Canvas2D, text: string, x: number, y: number, most: number, colour: string, font: string) {
  context.font = font;
  context.textAlign = "center";
  context.textBaseline = "middle";
  context.fillStyle = colour;
  context.fillText(text, x, y, most);
}
