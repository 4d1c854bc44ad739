import type { IndicatorSlot, RunLabelOptions, SlotOutput } from "../../catalogue";
import { writeWithHalo } from "../../overlays/halo-text";
import { valueAt } from "./lines";
import type { PaneView } from "./pane-view";

/** Bars over which a line runs without a break; places. */
export interface LineRun {
  from: number;
  to: number;
}

export interface RunLabels {
  slot: IndicatorSlot;
  output: SlotOutput;
  runs: readonly LineRun[];
  colour: string;
}

const FONT = '11px -apple-system, "Segoe UI", system-ui, sans-serif';
const LINE_HEIGHT = 12;
const MAX_STEPS_UP = 4;
/** A run that is shorter on the screen has no room for its name. */
const MIN_RUN_PX = 10;

export function lineRuns(output: SlotOutput, barCount: number): LineRun[] {
  const { shift = 0, starts } = output;
  const runs: LineRun[] = [];
  let run: LineRun | null = null;
  for (let place = Math.max(0, shift); place < barCount + shift; place++) {
    if (!Number.isFinite(valueAt(output, place))) run = null;
    else if (run && !starts?.(place - shift)) run.to = place;
    else {
      run = { from: place, to: place };
      runs.push(run);
    }
  }
  return runs;
}

interface Box {
  x: number;
  y: number;
  width: number;
}

/** Writes a name at each run in view. One that would lie on another moves up, and is left out where all is taken. */
export function paintRunLabels(
  context: CanvasRenderingContext2D,
  view: PaneView,
  labels: readonly RunLabels[],
  { ohnePreis, amEnde, text = {} }: RunLabelOptions,
  priceText: (value: number) => string,
  halo: string,
): void {
  context.font = FONT;
  context.textAlign = "left";
  context.textBaseline = "bottom";
  const placed: Box[] = [];
  for (const { slot, output, runs, colour } of labels) {
    const name = text[slot.key] ?? slot.label;
    for (let at = firstRunInView(runs, view.first); at < runs.length; at++) {
      const run = runs[at] as LineRun;
      if (run.from > view.last) break;
      const value = valueAt(output, amEnde ? run.to : run.from);
      const x = labelX(view, run, amEnde);
      const y = view.y(value);
      if (x === null || y < -10 || y > view.height + 10) continue;
      const written = ohnePreis ? name : `${name} (${priceText(value)})`;
      const box = freeBox({ x, y: y - 2, width: context.measureText(written).width }, placed);
      if (!box) continue;
      placed.push(box);
      context.fillStyle = colour;
      writeWithHalo(context, written, box.x, box.y, halo);
    }
  }
}

function firstRunInView(runs: readonly LineRun[], first: number): number {
  let at = runs.length;
  while (at > 0 && (runs[at - 1] as LineRun).to >= first) at--;
  return at;
}

function labelX(view: PaneView, { from, to }: LineRun, atEnd = false): number | null {
  const end = view.x(to);
  if (atEnd) return end < 0 || end > view.width ? null : end + 3;
  const x = Math.max(view.x(from), 2) + 2;
  return x > end - MIN_RUN_PX || x > view.width ? null : x;
}

export function freeBox(wanted: Box, placed: readonly Box[]): Box | null {
  const box = { ...wanted };
  const isTaken = (other: Box) =>
    Math.abs(other.y - box.y) < LINE_HEIGHT && box.x < other.x + other.width && other.x < box.x + box.width;
  for (let step = 0; step < MAX_STEPS_UP && placed.some(isTaken); step++) box.y -= LINE_HEIGHT + 1;
  return placed.some(isTaken) ? null : box;
}
