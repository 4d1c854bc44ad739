import type { IndicatorParam, IndicatorValue, NumberParam } from "../catalogue";

type Params = Readonly<Record<string, IndicatorValue | null | undefined>>;

/** Replaces invalid values of declared parameters by valid ones. Other keys, such as `fenster`, stay unchanged. */
export function sanitizeIndicatorParams(
  params: Params,
  definitions: readonly IndicatorParam[],
): Record<string, IndicatorValue> {
  const sound = definitions.map((definition) => [definition.key, soundValue(params[definition.key], definition)]);
  return { ...params, ...Object.fromEntries(sound) };
}

function soundValue(value: Params[string], definition: IndicatorParam): IndicatorValue {
  if (definition.type === "boolean") return Boolean(value);
  if (definition.type === "number") return soundNumber(value, definition);
  return definition.options.some((option) => option.value === value) ? (value as string) : definition.default;
}

function soundNumber(value: Params[string], { default: initial, min, max, step }: NumberParam): number {
  const given = value === "" || value === null || value === undefined ? Number.NaN : Number(value);
  // An emptied field can arrive as 0, so 0 means the default, unless the default itself is 0.
  const isUsable = Number.isFinite(given) && !(given === 0 && initial > 0);
  const inRange = Math.min(Math.max(isUsable ? given : initial, min), max);
  return step > 0 ? Number((Math.round(inRange / step) * step).toFixed(6)) : inRange;
}
