import type { Column, Study } from "../../feeds/maths/study";
import type {
  BooleanParam,
  ChoiceParam,
  IndicatorParams,
  IndicatorSlot,
  IndicatorThreshold,
  NumberParam,
} from "../definition";
import { PRICE_SOURCES, type PriceSource, VWAP_ANCHORS } from "../indicator-options";
import { priceOf } from "../maths/prices";

// The functions in this file keep the definitions of the indicators short.

export const slot = (key: string, label: string, defaultColor: string, defaultWidth = 1): IndicatorSlot => ({
  key,
  label,
  defaultColor,
  defaultWidth,
});

/** Returns a slot that is drawn as columns from the zero line. */
export const columns = (...shape: Parameters<typeof slot>): IndicatorSlot => ({ ...slot(...shape), stil: "balken" });

export const number = (
  key: string,
  label: string,
  [min, max]: readonly [min: number, max: number],
  step: number,
  initial: number,
): NumberParam => ({ key, label, type: "number", min, max, step, default: initial });

export const period = (range: readonly [min: number, max: number], initial: number): NumberParam =>
  number("period", "Periode", range, 1, initial);

export const flag = (key: string, label: string, initial = false): BooleanParam => ({
  key,
  label,
  type: "boolean",
  default: initial,
});

export const choice = (
  key: string,
  label: string,
  options: readonly { value: string; label: string }[],
): ChoiceParam => ({ key, label, type: "source", options, default: options[0]?.value ?? "" });

export const waveParams = [
  number("channel", "Kanal", [2, 50], 1, 10),
  number("average", "Glaettung", [2, 100], 1, 21),
  number("signal", "Signal", [1, 20], 1, 4),
];

export const priceSource: ChoiceParam = choice("source", "Quelle", PRICE_SOURCES);

/** Returns the prices that the user has chosen with the parameter `priceSource`. */
export const sourceOf = (study: Study, params: IndicatorParams): Column =>
  priceOf(study, params.choice("source") as PriceSource);

export const vwapAnchor: ChoiceParam = choice(
  "anker",
  "Ab wann",
  VWAP_ANCHORS.map((anchor) =>
    anchor.value === "tag" ? { ...anchor, label: `${anchor.label} (uebliche Chart-Konvention)` } : anchor,
  ),
);

export const level = (value: number, color: string, stil?: IndicatorThreshold["stil"]): IndicatorThreshold => ({
  value,
  label: String(value),
  color,
  ...(stil && { stil }),
});

/** Returns a level whose label has a plus or minus sign, for values on both sides of zero. */
export const signedLevel = (value: number, color: string): IndicatorThreshold => ({
  value,
  label: value > 0 ? `+${value}` : String(value),
  color,
});

export const LEVEL_COLOURS = {
  high: "rgba(239,68,68,0.5)",
  low: "rgba(34,197,94,0.5)",
  middle: "rgba(255,255,255,0.18)",
  outer: "rgba(120,123,134,0.8)",
  inner: "rgba(120,123,134,0.5)",
} as const;
