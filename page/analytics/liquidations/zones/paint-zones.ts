import { formatUsdShort } from "../../../ui/format";
import { colourAt, type PaletteName } from "../../heatmap/draw/palettes";
import type { LiquidationZonesData } from "./zones-data";
import { hourText, type ZonesWords } from "./zones-texts";
import type { ZonesView } from "./zones-view";

const SHADES = 100;
const shadesOf = (stops: Parameters<typeof colourAt>[0]) =>
  Array.from({ length: SHADES + 1 }, (_, shade) => `rgb(${colourAt(stops, shade / SHADES).join(",")})`);

const CELL_SHADES: Readonly<Record<PaletteName, readonly string[]>> = {
  magma: shadesOf([
    [0, 30, 20, 60],
    [0.35, 110, 40, 140],
    [0.65, 230, 100, 40],
    [1, 252, 240, 120],
  ]),
  classic: shadesOf([
    [0, 10, 18, 44],
    [0.35, 16, 55, 130],
    [0.65, 6, 182, 212],
    [1, 250, 204, 21],
  ]),
};

export const zoneCellColour = (share: number, palette: PaletteName): string =>
  CELL_SHADES[palette][Math.round(SHADES * Math.min(1, Math.max(0, share)))] ?? "";

const BACKGROUND = "#080b12";
const FRAME = "rgba(148, 163, 184, 0.22)";
const TEXT = "rgba(226, 232, 240, 0.92)";
const QUIET = "#94a3b8";
const RISING = "#39d98a";
const FALLING = "#ff5c6c";
const LONG = "#9d8cff";
const SHORT = "#ffc043";
const FONT = '11px Consolas, "SF Mono", Menlo, "DejaVu Sans Mono", monospace';
/** Cells with less than this share of the largest cell's value aren't painted, because they would only be noise. */
const LEAST_SHARE = 0.015;

/** The positions and sizes of the parts of the chart, in CSS pixels. */
export interface ZonesLayout {
  left: number;
  top: number;
  /** The size of the plot. */
  width: number;
  height: number;
  /** The bars are drawn to the right of the plot. This is the length of the longest one, in px. */
  barLength: number;
  /** True if the canvas is wide enough for a second price axis at the right edge, and for amounts beside the bars. */
  isWide: boolean;
}

/**
 * Returns the layout for a canvas of this size. `price` is a sample label of the price axis. The font is monospaced, so
 * the length of the label determines the left margin.
 */
export function zonesLayout(width: number, height: number, price = ""): ZonesLayout {
  const isWide = width >= 640;
  const [left, top, right, bottom] = [
    Math.max(62, 14 + Math.ceil(6.7 * price.length)),
    26,
    isWide ? 230 : Math.round(width * 0.2),
    24,
  ];
  return {
    left,
    top,
    width: width - left - right,
    height: height - top - bottom,
    barLength: isWide ? 146 : right - 8,
    isWide,
  };
}

export interface ZonesPicture {
  data: LiquidationZonesData;
  view: ZonesView;
  palette: PaletteName;
  words: ZonesWords;
}

export function paintZones(context: CanvasRenderingContext2D, width: number, height: number, picture: ZonesPicture) {
  const layout = zonesLayout(width, height, picture.words.price(picture.view.hi));
  const { left, top, width: plotWidth, height: plotHeight } = layout;
  const { from, to, lo, hi } = picture.view;
  const place: Place = {
    ...layout,
    column: plotWidth / (to - from),
    xOf: (index) => left + ((index - from) / (to - from)) * plotWidth,
    yOf: (price) => top + ((hi - price) / (hi - lo)) * plotHeight,
  };
  context.fillStyle = BACKGROUND;
  context.fillRect(0, 0, width, height);
  context.font = FONT;
  context.textBaseline = "middle";
  context.lineWidth = 1;

  context.save();
  context.beginPath();
  context.rect(left, top, plotWidth, plotHeight);
  context.clip();
  paintCells(context, place, picture);
  paintCandles(context, place, picture);
  paintClusters(context, place, picture);
  context.restore();

  context.strokeStyle = FRAME;
  context.strokeRect(left + 0.5, top + 0.5, plotWidth - 1, plotHeight - 1);
  paintActive(context, place, picture);
  paintAxes(context, place, picture, width);
  paintPrice(context, place, picture);
  paintTitles(context, place, picture, width);
}

interface Place extends ZonesLayout {
  /** The width of one candle's column. */
  column: number;
  xOf(index: number): number;
  yOf(price: number): number;
}

const isIn = ({ lo, hi }: ZonesView, from: number, to: number) => to > lo && from < hi;

function paintCells(context: CanvasRenderingContext2D, place: Place, { data, view, palette }: ZonesPicture): void {
  const indexes = new Map(data.kerzen.map(({ t }, index) => [t, index]));
  const largest = largestCell(data);
  // Round to whole device pixels, because the background would otherwise show as thin lines between the cells. With a
  // screen scale such as 125 %, these aren't whole CSS pixels.
  const { a: across, d: down } = context.getTransform();
  const snap = (place: number, dots: number) => Math.floor(place * dots) / dots;
  for (const { t, p, usd } of data.zellen) {
    const index = indexes.get(t);
    if (index === undefined || index + 1 < view.from || index > view.to) continue;
    if (usd < LEAST_SHARE * largest || !isIn(view, p, p + data.stufe)) continue;
    const [x, end] = [snap(place.xOf(index), across), snap(place.xOf(index + 1), across)];
    const [y, bottom] = [snap(place.yOf(p + data.stufe), down), snap(place.yOf(p), down)];
    context.fillStyle = zoneCellColour(usd / largest, palette);
    context.fillRect(x, y, Math.max(1, end - x), Math.max(1, bottom - y));
  }
}

const largestCell = ({ zellen }: LiquidationZonesData) => zellen.reduce((most, { usd }) => Math.max(most, usd), 1);

function paintCandles(context: CanvasRenderingContext2D, place: Place, { data, view }: ZonesPicture): void {
  const wide = Math.max(1, place.column * 0.7);
  for (let index = Math.floor(view.from); index < view.to; index++) {
    const candle = data.kerzen[index];
    if (!candle) continue;
    const { o, h, l, c } = candle;
    const middle = place.xOf(index + 0.5);
    const [top, bottom] = [place.yOf(Math.max(o, c)), place.yOf(Math.min(o, c))];
    context.fillStyle = c >= o ? RISING : FALLING;
    context.fillRect(middle - 0.5, place.yOf(h), 1, place.yOf(l) - place.yOf(h));
    context.fillRect(middle - wide / 2, top, wide, Math.max(1.2, bottom - top));
  }
}

function paintClusters(context: CanvasRenderingContext2D, place: Place, { data, view, words }: ZonesPicture): void {
  context.textAlign = "right";
  const taken: number[] = [];
  for (const { p, usd } of [...data.cluster.ueber, ...data.cluster.unter]) {
    if (!isIn(view, p, p + data.stufe)) continue;
    const y = Math.round(place.yOf(p + data.stufe / 2)) + 0.5;
    context.strokeStyle = "rgba(255, 255, 255, 0.6)";
    line(context, place.left, place.left + place.width, y, [5, 4]);
    // Write the text above its line. If the line is too close to the top of the plot, write the text below it.
    const middle = y - place.top < 15 ? y + 8 : y - 8;
    // The largest clusters come first. Skip a text that would overlap an earlier one.
    if (taken.some((other) => Math.abs(other - middle) < (place.isWide ? 15 : 40))) continue;
    taken.push(middle);
    label(context, `${words.price(p)} · ${formatUsdShort(usd)}`, place.left + place.width - 6, middle);
  }
}

function paintActive(context: CanvasRenderingContext2D, place: Place, { data, view }: ZonesPicture): void {
  const left = place.left + place.width + 4;
  const largest = data.aktiv.reduce((most, { longUsd, shortUsd }) => Math.max(most, longUsd + shortUsd), 1);
  context.textAlign = "left";
  for (const { p, longUsd, shortUsd } of data.aktiv) {
    if (!isIn(view, p, p + data.stufe)) continue;
    const top = Math.max(place.top, place.yOf(p + data.stufe));
    const height = Math.max(0.8, Math.min(place.top + place.height, place.yOf(p)) - top);
    const [long, short] = [longUsd, shortUsd].map((usd) => (usd / largest) * place.barLength) as [number, number];
    context.fillStyle = LONG;
    context.fillRect(left, top, long, Math.max(0.8, height - 0.5));
    context.fillStyle = SHORT;
    context.fillRect(left + long, top, short, Math.max(0.8, height - 0.5));
    if (!place.isWide || height < 9 || longUsd + shortUsd < 0.08 * largest) continue;
    context.fillStyle = QUIET;
    context.fillText(formatUsdShort(longUsd + shortUsd), left + long + short + 4, top + height / 2);
  }
}

function paintAxes(
  context: CanvasRenderingContext2D,
  place: Place,
  { data, view, words }: ZonesPicture,
  width: number,
) {
  const { left, top, width: plotWidth, height } = place;
  context.fillStyle = QUIET;
  const step = roundStep((view.hi - view.lo) / Math.max(3, Math.min(12, height / 32)));
  for (let price = Math.ceil(view.lo / step) * step; price <= view.hi; price += step) {
    const y = place.yOf(price);
    context.textAlign = "right";
    if (Math.abs(y - place.yOf(data.kurs)) > 14) context.fillText(words.price(price), left - 6, y);
    if (place.isWide) context.fillText(words.price(price), width - 6, y);
  }
  context.textAlign = "center";
  const every = Math.max(1, Math.ceil(84 / place.column));
  for (let index = Math.ceil(view.from / every) * every; index < view.to; index += every) {
    const candle = data.kerzen[index];
    const x = place.xOf(index + 0.5);
    if (candle && x > left + 30 && x < left + plotWidth - 30)
      context.fillText(hourText(candle.t), x, top + height + 12);
  }
}

/** Rounds to 1, 2.5 or 5 times a power of ten. */
function roundStep(raw: number): number {
  const power = 10 ** Math.floor(Math.log10(raw));
  const digit = raw / power;
  return power * (digit < 1.5 ? 1 : digit < 3.5 ? 2.5 : digit < 7.5 ? 5 : 10);
}

function paintPrice(context: CanvasRenderingContext2D, place: Place, { data, view, words }: ZonesPicture): void {
  if (data.kurs < view.lo || data.kurs > view.hi) return;
  const y = Math.round(place.yOf(data.kurs)) + 0.5;
  context.strokeStyle = RISING;
  line(context, place.left, place.left + place.width, y);
  context.fillStyle = RISING;
  context.fillRect(0, y - 8, place.left - 2, 16);
  context.fillStyle = BACKGROUND;
  context.textAlign = "right";
  context.fillText(words.price(data.kurs), place.left - 6, y);
}

function paintTitles(context: CanvasRenderingContext2D, place: Place, picture: ZonesPicture, width: number): void {
  const { words } = picture.words;
  context.fillStyle = TEXT;
  context.textAlign = "left";
  const title = `${picture.data.symbol} · ${words.title}`;
  context.fillText(title, place.left, 13);
  context.fillStyle = QUIET;
  const after = place.left + context.measureText(`${title}  `).width;
  const activeWidth = context.measureText(words.active).width;
  const isActiveShown = after + activeWidth < width - 12;
  const room = width - (isActiveShown ? activeWidth + 24 : 6) - after;
  if (context.measureText(words.estimate).width < room) context.fillText(words.estimate, after, 13);
  context.textAlign = "right";
  if (isActiveShown) context.fillText(words.active, width - 6, 13);
}

function label(context: CanvasRenderingContext2D, text: string, right: number, y: number): void {
  const width = context.measureText(text).width;
  context.fillStyle = "rgba(6, 8, 14, 0.72)";
  context.fillRect(Math.floor(right - width - 3), Math.round(y - 7), Math.ceil(width) + 6, 14);
  context.fillStyle = TEXT;
  context.fillText(text, right, y);
}

function line(context: CanvasRenderingContext2D, from: number, to: number, y: number, dash: number[] = []): void {
  context.setLineDash(dash);
  context.beginPath();
  context.moveTo(from, y);
  context.lineTo(to, y);
  context.stroke();
  context.setLineDash([]);
}
