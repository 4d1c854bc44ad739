import { findIndicatorDef } from "./catalogue";
import type { IndicatorInstance } from "./indicator-store";

/** How a chart's indicator is told from others of its kind: "SMA (20,close)", in the colour of its first line. */
export function instanceLabel({ defId, colors, params }: IndicatorInstance): { text: string; colour?: string } {
  const definition = findIndicatorDef(defId);
  if (!definition) return { text: defId };
  const slot = definition.slots[0];
  const values = definition.params
    .slice(0, 2)
    .map((param) => params[param.key] ?? param.default)
    // A bare "true" tells nobody what is on.
    .filter((value) => typeof value !== "boolean");
  return {
    text: definition.shortName + (values.length > 0 ? ` (${values.join(",")})` : ""),
    ...(slot && { colour: colors[slot.key] ?? slot.defaultColor }),
  };
}
