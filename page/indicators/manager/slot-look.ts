import { INVISIBLE } from "../../chart/chart-look";
import type { IndicatorDefinition, IndicatorSlot, SlotOutput } from "../catalogue";
import type { IndicatorInstance } from "../indicator-store";
import { NONE } from "../maths/study";
import type { BarPlaces } from "./painting/pane-view";

/** One slot of an indicator: what it shows, and how. */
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
  { colors, widths }: IndicatorInstance,
  slot: IndicatorSlot,
  output: SlotOutput,
): DrawnSlot => ({
  slot,
  output,
  kind: slot.stil ? KIND_OF_SLOT[slot.stil] : (KIND_OF_STYLE[style] ?? "line"),
  colour: colors[slot.key] ?? slot.defaultColor,
  width: widths[slot.key] ?? slot.defaultWidth,
});

/** With the values in view read once: each drawing asks for them several times, and most drawings change none. */
export function holdInView(drawn: DrawnSlot, { first, last }: BarPlaces): DrawnSlot {
  const { output } = drawn;
  if (output.value === NONE) return drawn;
  const from = first - (output.shift ?? 0);
  const held = new Float64Array(Math.max(0, last - first + 1));
  for (let at = 0; at < held.length; at++) held[at] = output.value(from + at);
  const value = (at: number) => held[at - from] ?? output.value(at);
  return { ...drawn, output: { ...output, value } };
}

/** Some slots are only there as the edge of a fill. */
export const isSeen = ({ colour }: DrawnSlot) => colour !== INVISIBLE;
