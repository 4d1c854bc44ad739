import { Field, type FieldProps, splitFieldProps } from "./Field";
import styles from "./Field.module.css";

export interface RangeFieldProps extends FieldProps {
  value: number;
  onChange: (value: number) => void;
  min: number;
  max: number;
  /** The value as shown to the user, for example "50%". Default: the number. */
  valueText?: string;
  title?: string;
}

export function RangeField(props: RangeFieldProps) {
  const [field, { value, onChange, valueText, title, ...range }] = splitFieldProps(props);
  return (
    <Field {...field}>
      {(control) => (
        <span className={styles.range} data-tooltip={title}>
          <input
            type="range"
            {...range}
            {...control}
            value={value}
            aria-valuetext={valueText}
            onChange={(event) => onChange(Number(event.target.value))}
          />
          <output htmlFor={control.id}>{valueText ?? value}</output>
        </span>
      )}
    </Field>
  );
}
