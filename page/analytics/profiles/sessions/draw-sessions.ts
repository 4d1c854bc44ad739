import type { Drawing } from "../../../chart/drawings/drawing";
import type { PriceStep } from "../../../indicators/profiles/price-steps";
import type { SessionProfileResult } from "../../../indicators/profiles/session-profiles";
import type { Sheet } from "./painted-canvas";
import { niceGridStep, type PriceAxis, type PriceSpan, yOf } from "./price-axis";
import type { SessionTexts } from "./session-texts";

export interface SessionScene {
  profiles: readonly SessionProfileResult[];
  /** Each bar of a profile covers a price range of this size. */
  step: number;
  span: PriceSpan;
  last: number | null;
  /** The lines and rectangles in the charts of the panel's link group. */
  drawings: readonly Drawing[];
  texts: SessionTexts;
  volumeLabel: string;
}

/**
 * Returns the width of the price axis in px. The font is monospaced, so the width depends on the number of characters.
 */
export const axisWidthOf = ({ texts, span }: SessionScene): number =>
  Math.max(64, 12 + Math.ceil(6.1 * texts.price(span.hi).length));
const EDGE = 18;
const LABEL_HEIGHT = 14;
const FONT = '10px Consolas, "SF Mono", Menlo, monospace';

const COLOURS = {
  bar: "rgba(155,135,245,0.30)",
  barVa: "rgba(155,135,245,0.60)",
  hvn: "rgba(244,186,52,0.70)",
  lvn: "rgba(6,182,212,0.50)",
  poc: "#f4ba34",
  va: "rgba(155,135,245,0.9)",
};

export const axisOf = ({ lo, hi }: PriceSpan, height: number): PriceAxis => ({
  lo,
  hi,
  top: EDGE,
  height: height - 2 * EDGE,
});

export function drawSessionProfiles(sheet: Sheet, scene: SessionScene): void {
  const { context, height } = sheet;
  const axis = axisOf(scene.span, height);
  const width = sheet.width - axisWidthOf(scene);
  if (width < 10 || axis.height < 10) return;
  context.font = FONT;
  context.textBaseline = "middle";
  drawGrid(sheet, axis, width, scene);
  const columnWidth = width / scene.profiles.length;
  for (const [at, profile] of scene.profiles.entries())
    drawColumn(sheet, axis, scene, profile, at * columnWidth, columnWidth);
  context.save();
  context.beginPath();
  context.rect(0, axis.top, width, axis.height);
  context.clip();
  for (const drawing of scene.drawings) drawDrawing(sheet, axis, width, drawing, scene.texts);
  context.restore();
  if (scene.last !== null) drawLastPrice(sheet, axis, width, scene.last, scene);
}

function drawGrid(sheet: Sheet, axis: PriceAxis, width: number, { texts, last }: SessionScene): void {
  const { context, ink } = sheet;
  const step = niceGridStep(axis.hi - axis.lo, axis.height);
  context.textAlign = "left";
  context.fillStyle = ink.text;
  for (let price = Math.ceil(axis.lo / step) * step; price <= axis.hi; price += step) {
    const y = yOf(axis, price);
    line(sheet, 0, width, y, ink.grid, 1);
    // Leave out a price that the label of the last price would partly cover.
    if (last === null || Math.abs(yOf(axis, last) - y) > LABEL_HEIGHT)
      context.fillText(texts.price(price), width + 6, y);
  }
}

function drawColumn(
  sheet: Sheet,
  axis: PriceAxis,
  scene: SessionScene,
  profile: SessionProfileResult,
  left: number,
  width: number,
): void {
  const { context, ink, dot } = sheet;
  const snap = (place: number) => Math.round(place / dot) * dot;
  const start = left + 2;
  const longest = width - 6;
  if (left > 0) {
    context.fillStyle = ink.separator;
    context.fillRect(snap(left), axis.top, dot, axis.height);
  }
  const bottom = axis.top + axis.height;
  for (const one of profile.stufen) {
    const from = Math.max(axis.top, yOf(axis, one.preis + scene.step));
    const to = Math.min(bottom, yOf(axis, one.preis));
    if (to <= from) continue;
    const top = snap(from);
    context.fillStyle = colourOf(one);
    const gap = to - from > 3 ? 1 : 0;
    const length = Math.max(dot, snap((one.volumen / profile.maxStufe) * longest));
    context.fillRect(snap(start), top, length, Math.max(1, snap(to) - top - gap));
  }
  const level = (price: number, colour: string, thick: number, dash: number[]) => {
    if (price >= axis.lo && price <= axis.hi)
      line(sheet, start, start + longest, yOf(axis, price), colour, thick, dash);
  };
  level(profile.vah, COLOURS.va, 1, [3, 3]);
  level(profile.val, COLOURS.va, 1, [3, 3]);
  level(profile.poc, COLOURS.poc, 1.5, []);

  context.fillStyle = ink.text;
  context.textAlign = "center";
  const middle = left + width / 2;
  write(context, `${scene.volumeLabel} ${scene.texts.volume(profile.gesamt)}`, middle, axis.top / 2, width - 4);
  write(context, scene.texts.name(profile), middle, bottom + EDGE / 2, width - 4);
}

function colourOf({ hvn, lvn, inVa }: PriceStep): string {
  if (hvn) return COLOURS.hvn;
  if (lvn) return COLOURS.lvn;
  return inVa ? COLOURS.barVa : COLOURS.bar;
}

function drawLastPrice(sheet: Sheet, axis: PriceAxis, width: number, price: number, scene: SessionScene): void {
  if (price < axis.lo || price > axis.hi) return;
  const { context, ink } = sheet;
  const y = yOf(axis, price);
  line(sheet, 0, width, y, ink.last, 1, [4, 3]);
  context.fillStyle = ink.last;
  context.fillRect(width + 2, Math.round(y) - LABEL_HEIGHT / 2, axisWidthOf(scene) - 4, LABEL_HEIGHT);
  context.fillStyle = ink.paper;
  context.textAlign = "left";
  context.fillText(scene.texts.price(price), width + 6, Math.round(y) + 0.5);
}

const DASHES = { solid: [], dashed: [6, 4], dotted: [2, 3] };

function drawDrawing(sheet: Sheet, axis: PriceAxis, width: number, drawing: Drawing, texts: SessionTexts): void {
  const { context } = sheet;
  const { type, points, color, lineStyle = "solid" } = drawing;
  const [one, other] = points;
  if (!one) return;
  const y = yOf(axis, one.price);
  if (type === "horizontal") {
    line(sheet, 0, width, y, color, drawing.width ?? 1.5, DASHES[lineStyle]);
    context.fillStyle = color;
    context.textAlign = "right";
    context.fillText(texts.price(one.price), width - 4, y - 7);
  } else if (other) {
    const end = yOf(axis, other.price);
    const [top, height] = [Math.min(y, end), Math.abs(end - y)];
    context.fillStyle = color;
    context.globalAlpha = 0.13;
    context.fillRect(0, top, width, height);
    context.globalAlpha = 1;
    context.strokeStyle = color;
    context.lineWidth = 1;
    context.strokeRect(0.5, Math.round(top) + 0.5, width - 1, Math.round(height));
  }
}

function line(
  { context, dot }: Sheet,
  from: number,
  to: number,
  y: number,
  colour: string,
  thick: number,
  dash: readonly number[] = [],
): void {
  // If the line is an odd number of device pixels thick, its centre must be in the middle of a pixel to be sharp.
  const dots = Math.max(1, Math.round(thick / dot));
  const place = (Math.round(y / dot) + (dots % 2) / 2) * dot;
  context.strokeStyle = colour;
  context.lineWidth = dots * dot;
  context.setLineDash([...dash]);
  context.beginPath();
  context.moveTo(from, place);
  context.lineTo(to, place);
  context.stroke();
  context.setLineDash([]);
}

function write(context: CanvasRenderingContext2D, text: string, x: number, y: number, most: number): void {
  if (context.measureText(text).width <= most) context.fillText(text, x, y);
}
