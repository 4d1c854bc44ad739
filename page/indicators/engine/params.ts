import type { IndicatorDefinition, IndicatorParams, IndicatorValue } from "../catalogue";

/** Returns the instance's parameters. A missing or invalid value is replaced by the definition's default. */
export function paramsOf(
  { id, params }: IndicatorDefinition,
  values: Readonly<Record<string, IndicatorValue>>,
): IndicatorParams {
  const declared = (key: string) => {
    const param = params.find((candidate) => candidate.key === key);
    if (!param) throw new Error(`${id} has no parameter ${key}`);
    return param;
  };
  return {
    values,
    number: (key) => {
      const value = values[key];
      return typeof value === "number" && Number.isFinite(value) ? value : (declared(key).default as number);
    },
    flag: (key) => {
      const value = values[key];
      return typeof value === "boolean" ? value : (declared(key).default as boolean);
    },
    choice: (key) => {
      const param = declared(key);
      const isOffered = param.type === "source" && param.options.some(({ value }) => value === values[key]);
      return isOffered ? (values[key] as string) : (param.default as string);
    },
  };
}
