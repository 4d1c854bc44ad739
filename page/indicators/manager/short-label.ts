import type { IndicatorDefinition, IndicatorParam } from "../catalogue";
import type { IndicatorInstance } from "../indicator-store";

/** Parameters that the label leaves out, because they rarely distinguish two indicators of the same type. */
const OMITTED_PARAMS = ["anzahl", "maxAbstand", "displacement", "fenster", "maLength"];
const TOLD_CHOICES = ["zeitraum", "periode", "method", "source"];
/** The usual choices, in lower case. The label mentions a choice only if it differs from these. */
const USUAL = ["close", "klassisch"];
const MOST = 3;

/** Returns the name of an indicator with its most important parameters, such as "MACD 12 26 9". */
export function indicatorShortLabel(
  { params, shortName, label }: IndicatorDefinition,
  { params: values }: Pick<IndicatorInstance, "params">,
): string {
  const told = params.filter(({ key }) => !OMITTED_PARAMS.includes(key) && !key.startsWith("zeige_"));
  const texts = told
    .map((param) => textOf(param, values[param.key] ?? param.default))
    .filter((text) => text !== "")
    .slice(0, MOST);
  const name = told.some(({ type }) => type === "number") ? shortName : label;
  const areNumbers = texts.every((text) => /^[\d.]+$/.test(text));
  return [name, ...texts].join(areNumbers ? " " : " · ");
}

function textOf(param: IndicatorParam, value: unknown): string {
  if (param.type === "number") return Number.isFinite(value) ? String(value) : "";
  if (param.type !== "source" || !TOLD_CHOICES.includes(param.key)) return "";
  const choice = param.options.find((option) => option.value === value)?.label ?? String(value);
  const text = choice.replace(/\s*\([^)]*\)$/, "");
  return USUAL.includes(text.toLowerCase()) ? "" : text;
}
