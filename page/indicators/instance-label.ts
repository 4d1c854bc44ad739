import { findIndicatorDef } from "./catalogue";
import type { IndicatorInstance } from "./indicator-store";

/** Returns a label that tells similar indicators apart, such as "SMA (20,close)", and the colour of the first line. */
export function instanceLabel({ defId, colors, params }: IndicatorInstance): { text: string; colour?: string } {
  const definition = findIndicatorDef(defId);
  if (!definition) return { text: defId };
  const slot = definition.slots[0];
  const values = definition.params
    .slice(0, 2)
    .map((param) => params[param.key] ?? param.default)
    // Leave out booleans, because the word "true" alone doesn't say which option is on.
    .filter((value) => typeof value !== "boolean");
  return {
    text: definition.shortName + (values.length > 0 ? ` (${values.join(",")})` : ""),
    ...(slot && { colour: colors[slot.key] ?? slot.defaultColor }),
  };
}
