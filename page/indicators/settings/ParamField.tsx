import { Checkbox, NumberField, Select } from "../../ui";
import type { IndicatorParam, IndicatorValue } from "../catalogue";

interface Props {
  param: IndicatorParam;
  value: IndicatorValue | undefined;
  onChange: (value: IndicatorValue) => void;
}

export function ParamField({ param, value = param.default, onChange }: Props) {
  const { label } = param;
  if (param.type === "boolean") return <Checkbox label={label} checked={Boolean(value)} onChange={onChange} />;
  if (param.type === "source")
    return <Select layout="inline" label={label} value={String(value)} onChange={onChange} options={param.options} />;
  const { min, max, step } = param;
  return (
    <NumberField
      layout="inline"
      label={label}
      min={min}
      max={max}
      step={step}
      value={typeof value === "number" ? value : param.default}
      onChange={(typed) => {
        if (typed.is === "number") onChange(typed.value);
        else if (typed.is === "empty") onChange(param.default);
        // If the number is out of range, take the smallest or largest allowed number instead.
        else if (typed.why.limit !== undefined) onChange(Number(typed.why.limit));
      }}
    />
  );
}
