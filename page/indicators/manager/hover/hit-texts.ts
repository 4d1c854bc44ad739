import type { IndicatorHit } from "../../../chart/contract";
import type { IndicatorDefinition } from "../../catalogue";
import type { IndicatorInstance } from "../../indicator-store";
import { indicatorShortLabel } from "../short-label";
import type { Near } from "./nearest";

/**
 * Returns the texts of the tooltip for a line. If the indicator has only one line, its name is used as the line's name.
 */
export function describeIndicatorHit(
  definition: IndicatorDefinition,
  instance: Pick<IndicatorInstance, "params">,
  near: Near,
  textOf: (value: number) => string,
): IndicatorHit {
  const indikator = indicatorShortLabel(definition, instance);
  if ("threshold" in near) return { linie: `${near.threshold.label}-Linie`, indikator, wert: null };
  const wert = textOf(near.value);
  return definition.slots.length > 1
    ? { linie: near.slot.slot.label, indikator, wert }
    : { linie: indikator, indikator: null, wert };
}
