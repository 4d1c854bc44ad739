import { formatPrice, formatUsdShort } from "../../../ui/format";
import type { HeatmapGeometry } from "../view/gestures";
import type { TimeWindow } from "../view/heatmap-view";
import type { PriceRange } from "../view/price-range";
import { formatAgeLabel, formatMoment } from "./amounts";
import type { HeatGrid } from "./heat-grid";
import { drawHeat } from "./heat-image";
import { buildRankScale, heatScaleMax, type Intensity, sizeIntensity } from "./heat-scales";
import { type HeatPalette, SIDE_PALETTES } from "./palettes";
import { drawCandles, drawDots, drawPriceLine, type HeatCandle, type HeatDot } from "./prices";
import { drawSideProfile, type HeatProfile } from "./side-profile";
import { createSurface, drawLabel, LABEL_COLOUR, LABEL_FONT, type Surface } from "./surface";

export const TIME_AXIS_PX = 14;
const LEAST_PX = 20;
const LABEL_PX = 15;
const LABEL_GAP = 8;

export type HeatScale =
  /** Brightness by size: cells are fully bright from `vollAbUsd` dollars on. */
  | { kind: "groesse"; vollAbUsd: number }
  /**
   * Brightness by rank: the brightness of a cell depends on how many cells have a smaller value. `rangFn` returns the
   * brightness for a value. Default: the value is compared with the cells of this heatmap.
   */
  | { kind: "rang"; rangFn?: Intensity }
  | { kind: "log" };

export interface HeatmapPicture {
  width: number;
  height: number;
  grid: HeatGrid;
  priceRange: PriceRange;
  timeRange: TimeWindow;
  /** True if the heatmap is paused or shows an earlier period. The time axis then shows dates instead of "-5m". */
  isPast: boolean;
  palette: HeatPalette;
  /** True if buy orders are green and sell orders red. The price is then a thick line instead of candles. */
  seiten?: boolean;
  scale: HeatScale;
  /** The number of decimals of the prices. */
  digits: number;
  candles?: readonly HeatCandle[];
  dots?: readonly HeatDot[];
  profile?: HeatProfile;
}

/** The position of everything that was drawn, to find the cell under the pointer. */
export interface HeatmapRenderResult extends HeatmapGeometry {
  timeRange: TimeWindow;
  priceRange: PriceRange;
  grid: HeatGrid;
}

/** Draws a whole heatmap, from back to front. Returns null if there is too little space or nothing to draw. */
export function renderHeatmap(context: CanvasRenderingContext2D, picture: HeatmapPicture): HeatmapRenderResult | null {
  const { width, height, grid, priceRange, timeRange, palette, seiten = false, candles = [], dots, profile } = picture;
  const heatW = width - (profile?.width ?? 0);
  const heatH = height - TIME_AXIS_PX;
  const { t0, t1 } = timeRange;
  if (heatW < LEAST_PX || heatH < LEAST_PX || grid.maxCols <= 0 || grid.rows <= 0) return null;
  if (!(priceRange.high > priceRange.low && t1 > t0)) return null;

  const surface = createSurface(context, { width, height, heatW, heatH }, priceRange, timeRange);
  context.font = LABEL_FONT;
  context.fillStyle = (seiten ? SIDE_PALETTES.kauf : palette).bg;
  context.fillRect(0, 0, width, height);

  // If buy and sell orders have their own colours, there is no legend, and the brightness doesn't depend on `scaleMax`.
  const scaleMax = seiten ? 0 : heatScaleMax(grid.cols);
  if (grid.cols.length > 0) {
    const intensity = intensityOf(picture.scale, grid, scaleMax);
    drawHeat(surface, grid, { palette, intensity, hasSides: seiten });
  }
  drawGridLines(surface);
  const hasCandles = !seiten && candles.some(({ t }) => t >= t0 && t <= t1);
  if (hasCandles) drawCandles(surface, candles, t0, t1);
  else drawPriceLine(surface, grid, seiten ? "strong" : "plain");
  if (dots) drawDots(surface, dots);
  const names = profile ? drawSideProfile(surface, profile) : [];
  drawPriceLabels(surface, priceRange, picture.digits, names);
  if (scaleMax > 0) drawLegend(surface, palette, scaleMax);
  drawTimeAxis(surface, timeRange, picture.isPast);
  return { width, height, heatW, heatH, timeRange, priceRange, grid };
}

function intensityOf(scale: HeatScale, grid: HeatGrid, scaleMax: number): Intensity {
  if (scale.kind === "groesse") return (value) => sizeIntensity(value, scale.vollAbUsd);
  if (scale.kind === "log") return (value) => Math.min(1, Math.log1p(value) / Math.log1p(scaleMax));
  return scale.rangFn ?? buildRankScale(grid.cols);
}

function drawGridLines({ context, heatW, heatH, sharp, hairline }: Surface): void {
  context.fillStyle = "rgba(255,255,255,0.05)";
  for (let line = 1; line < 5; line++) context.fillRect(0, sharp((heatH * line) / 5) - hairline / 2, heatW, hairline);
}

function drawPriceLabels(surface: Surface, { low, high }: PriceRange, digits: number, taken: readonly number[]): void {
  const { heatW, heatH } = surface;
  for (let line = 1; line < 5; line++) {
    const y = (heatH * line) / 5;
    if (taken.some((other) => Math.abs(other - y) < LABEL_PX)) continue;
    const price = high - ((high - low) * line) / 5;
    drawLabel(surface, formatPrice(price, digits), heatW - 6, y, { align: "right" });
  }
}

function drawLegend(surface: Surface, { legendStops }: HeatPalette, scaleMax: number): void {
  const { context, heatH } = surface;
  const [left, top, width] = [6, 8, 8];
  const height = Math.round(Math.max(48, Math.min(120, 0.35 * heatH)));
  const gradient = context.createLinearGradient(0, top + height, 0, top);
  for (const [at, colour] of legendStops.entries()) gradient.addColorStop(at / (legendStops.length - 1), colour);
  context.fillStyle = gradient;
  context.fillRect(left, top, width, height);
  drawLabel(surface, formatUsdShort(scaleMax), left + width + 6, top + 7);
  drawLabel(surface, "0", left + width + 6, top + height - 7);
}

function drawTimeAxis({ context, heatW, heatH }: Surface, { t0, t1 }: TimeWindow, isPast: boolean): void {
  context.fillStyle = LABEL_COLOUR;
  context.textAlign = "center";
  context.textBaseline = "middle";
  let taken = 0;
  for (const share of [0.2, 0.4, 0.6, 0.8]) {
    const text = isPast ? formatMoment(t0 + (t1 - t0) * share) : formatAgeLabel((t1 - t0) * (1 - share));
    const [x, half] = [Math.round(heatW * share), context.measureText(text).width / 2];
    if (x - half < taken) continue;
    context.fillText(text, x, heatH + TIME_AXIS_PX / 2 + 0.5);
    taken = x + half + LABEL_GAP;
  }
}
