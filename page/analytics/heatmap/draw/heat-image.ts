import type { HeatColumn, HeatGrid } from "./heat-grid";
import { bucketOf, type Intensity, startOf, VALUE_BUCKETS } from "./heat-scales";
import { type HeatPalette, SIDE_PALETTES } from "./palettes";
import { type Surface, withinHeat } from "./surface";

export interface HeatColours {
  palette: HeatPalette;
  intensity: Intensity;
  /** True if orders below the market price (buy orders) are green, and orders above it (sell orders) are red. */
  hasSides: boolean;
}

const MARGIN = 8;

/** All heatmaps share this canvas and its pixels. Both grow when needed, and never shrink. */
let sheet: { canvas: HTMLCanvasElement; context: CanvasRenderingContext2D; dots: Uint32Array<ArrayBuffer> } | undefined;

/** Paints all cells as an image with one pixel for each cell, stretched to the size of the heatmap. */
export function drawHeat(surface: Surface, grid: HeatGrid, colours: HeatColours): void {
  const { context, xOf, yOf } = surface;
  const { maxCols, rows, time, prices } = grid;
  const { canvas, context: own, dots } = sheetOf(maxCols, rows);
  paintCells(dots, grid, colours);
  own.putImageData(new ImageData(new Uint8ClampedArray(dots.buffer, 0, 4 * maxCols * rows), maxCols, rows), 0, 0);
  // Stretching also mixes in the pixels next to the image, so paint over the remains of an earlier, larger image.
  own.fillStyle = colours.hasSides ? SIDE_PALETTES.kauf.bg : colours.palette.bg;
  own.fillRect(maxCols, 0, MARGIN, rows + MARGIN);
  own.fillRect(0, rows, maxCols, MARGIN);
  const [left, top] = [xOf(time.t0), yOf(prices.high)];
  withinHeat(surface, () => {
    context.imageSmoothingEnabled = true;
    context.imageSmoothingQuality = "medium";
    context.drawImage(canvas, 0, 0, maxCols, rows, left, top, xOf(time.t1) - left, yOf(prices.low) - top);
  });
}

/** Writes the colour of each cell into `dots`, line by line. The first line has the highest price. */
export function paintCells(dots: Uint32Array, grid: HeatGrid, { palette, intensity, hasSides }: HeatColours): void {
  const { cols, maxCols, rows, prices } = grid;
  const { kauf, verkauf } = SIDE_PALETTES;
  dots.fill((hasSides ? kauf : palette).lut[0] as number, 0, maxCols * rows);
  // All values in a bucket get the brightness of its upper end. With the lower end, a cell whose value is just large
  // enough for full brightness would be a little too dark.
  for (let bucket = 0; bucket < VALUE_BUCKETS; bucket++) shades[bucket] = intensity(startOf(bucket + 1)) * 255;
  const perRow = (prices.high - prices.low) / rows;
  for (const column of cols) {
    const sides = hasSides && Number.isFinite(column.mid);
    // The first `split` rows show buy orders, because these rows are below the price at the column's time.
    const split = sides ? Math.min(rows, Math.max(0, Math.ceil((column.mid - prices.low) / perRow - 0.5))) : 0;
    paintColumn(dots, maxCols, rows, column, 0, split, kauf.lut);
    paintColumn(dots, maxCols, rows, column, split, rows, sides ? verkauf.lut : palette.lut);
  }
}

function paintColumn(
  dots: Uint32Array,
  maxCols: number,
  rows: number,
  { ci, endCi, halves }: HeatColumn,
  from: number,
  to: number,
  lut: Uint32Array,
): void {
  const width = Math.min(maxCols, Math.max(endCi, ci + 1)) - ci;
  let place = (rows - 1 - from) * maxCols + ci;
  for (let row = from; row < to; row++, place -= maxCols) {
    const half = halves[2 * row + 1] as number;
    if (half === 0) continue;
    const dot = lut[shades[bucketOf(half)] as number] as number;
    // Most columns are one pixel wide, so paint the first pixel without the loop.
    dots[place] = dot;
    for (let further = 1; further < width; further++) dots[place + further] = dot;
  }
}

/** The brightness of each bucket of values, from 0 to 255, so that a cell's colour can be looked up. */
const shades = new Uint8Array(VALUE_BUCKETS);

function sheetOf(width: number, height: number) {
  if (!sheet) {
    const canvas = document.createElement("canvas");
    const context = canvas.getContext("2d");
    if (!context) throw new Error("The canvas has no 2D context");
    sheet = { canvas, context, dots: new Uint32Array(0) };
  }
  const { canvas, dots } = sheet;
  if (canvas.width < width) canvas.width = width;
  if (canvas.height < height) canvas.height = height;
  if (dots.length < width * height) sheet.dots = new Uint32Array(width * height);
  return sheet;
}
