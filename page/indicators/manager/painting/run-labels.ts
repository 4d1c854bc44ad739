import { textBox } from "../../../chart/texts/paint-texts";
import type { TextRoom } from "../../../chart/texts/text-room";
import type { IndicatorSlot, RunLabelOptions, SlotOutput } from "../../catalogue";
import { UNSETTLED_BARS } from "../../engine/run-indicator";
import { valueAt } from "./lines";
import type { PaneView } from "./pane-view";

/** An unbroken section of a line. `from` and `to` are the indexes of its first and last bar. */
export interface LineRun {
  from: number;
  to: number;
}

export interface RunLabels {
  slot: IndicatorSlot;
  output: SlotOutput;
  runs: readonly LineRun[];
  /** How many bars there were when `runs` was calculated. */
  barCount: number;
  colour: string;
}

const FONT = '11px -apple-system, "Segoe UI", system-ui, sans-serif';
const LINE_HEIGHT = 13;
const STEPS_UP = [0, 1, 2, 3, 4];
/** If less than this many px of a line's unbroken section are visible, the section gets no label at its start. */
const MIN_RUN_PX = 10;

/** Divides a line into its unbroken sections. If `known` has the last result, only the newest bars are searched. */
export function lineRuns(
  output: SlotOutput,
  barCount: number,
  known?: Pick<RunLabels, "runs" | "barCount">,
): LineRun[] {
  const { shift = 0, reach = 0, starts } = output;
  const begin = Math.max(0, shift, known ? known.barCount - UNSETTLED_BARS - reach + shift : 0);
  const kept = known?.runs.filter(({ from }) => from < begin) ?? [];
  const runs = kept.map(({ from, to }) => ({ from, to: Math.min(to, begin - 1) }));
  const last = runs.at(-1);
  let run = last?.to === begin - 1 ? last : null;
  for (let place = begin; place < barCount + shift; place++) {
    if (!Number.isFinite(valueAt(output, place))) run = null;
    else if (run && !starts?.(place - shift)) run.to = place;
    else {
      run = { from: place, to: place };
      runs.push(run);
    }
  }
  return runs;
}

/**
 * Writes a label at each visible section of an indicator's lines. If another text is in the way, moves the label up or
 * leaves it out.
 */
export function writeRunLabels(
  room: TextRoom,
  context: CanvasRenderingContext2D,
  view: PaneView,
  labels: readonly RunLabels[],
  { ohnePreis, amEnde, text = {} }: RunLabelOptions,
  priceText: (value: number) => string,
): void {
  for (const { slot, output, runs, colour } of labels) {
    const name = text[slot.key] ?? slot.label;
    const look = { font: FONT, colour };
    for (let at = firstRunInView(runs, view.first); at < runs.length; at++) {
      const run = runs[at] as LineRun;
      if (run.from > view.last) break;
      const value = valueAt(output, amEnde ? run.to : run.from);
      const x = labelX(view, run, amEnde);
      const y = view.y(value);
      // `y` is NaN if the indicator no longer shows this section. For example, pivot points stop showing their oldest
      // period when a new one begins.
      if (x === null || !(y >= -10 && y <= view.height + 10)) continue;
      const written = ohnePreis ? name : `${name} (${priceText(value)})`;
      // No text may cover the newest candles. So for a line's last section, also try a place to the right of its end.
      const behind = run === runs.at(-1) ? [view.x(run.to) + view.spacing / 2 + 1] : [];
      const places = STEPS_UP.flatMap((steps) =>
        [x - 4, ...behind].map((left) =>
          textBox(context, written, look, { x: left, y: y - (steps + 0.5) * LINE_HEIGHT, height: LINE_HEIGHT }),
        ),
      );
      room.write(written, look, places);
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
