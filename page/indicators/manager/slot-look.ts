import { INVISIBLE } from "../../chart/chart-look";
import type { IndicatorDefinition, IndicatorSlot, SlotOutput } from "../catalogue";
import { UNSETTLED_BARS } from "../engine/run-indicator";
import type { IndicatorInstance } from "../indicator-store";
import type { BarPlaces } from "./painting/pane-view";

/** One output of an indicator, drawn as a line, as columns or as dots, with its values and its look. */
export interface DrawnSlot {
  slot: IndicatorSlot;
  output: SlotOutput;
  kind: "line" | "columns" | "dots";
  colour: string;
  width: number;
}

const KIND_OF_SLOT = { balken: "columns", punkte: "dots" } as const;
const KIND_OF_STYLE: Partial<Record<IndicatorDefinition["style"], DrawnSlot["kind"]>> = {
  histogram: "columns",
  dots: "dots",
};

export const drawnSlot = (
  { style }: IndicatorDefinition,
  { colors, widths }: Pick<IndicatorInstance, "colors" | "widths">,
  slot: IndicatorSlot,
  output: SlotOutput,
): DrawnSlot => ({
  slot,
  output,
  kind: slot.stil ? KIND_OF_SLOT[slot.stil] : (KIND_OF_STYLE[style] ?? "line"),
  colour: colors[slot.key] ?? slot.defaultColor,
  width: widths[slot.key] ?? slot.defaultWidth,
});

/**
 * A line, columns or dots, with a copy of the values in view, because each repaint reads these values several times.
 */
export interface SlotInView extends DrawnSlot {
  /** The indicator's values for the visible bars, starting with the first visible bar. */
  values: Float64Array;
  /** Reads the newest values again. `newest` is the index of the newest bar. */
  renew(newest: number): void;
}

export function slotInView(drawn: DrawnSlot, { first, last }: BarPlaces): SlotInView {
  const { value, shift = 0, reach = 0 } = drawn.output;
  const from = first - shift;
  const values = new Float64Array(Math.max(0, last - first + 1));
  const read = (start: number, end: number) => {
    for (let at = Math.max(0, start); at <= Math.min(end, values.length - 1); at++) values[at] = value(from + at);
  };
  read(0, values.length);
  return { ...drawn, values, renew: (newest) => read(newest + 1 - UNSETTLED_BARS - reach - from, newest - from) };
}

/** Returns false for an invisible line that is only the edge of a coloured area. */
export const isSeen = ({ colour }: DrawnSlot) => colour !== INVISIBLE;
