import type { ReactNode } from "react";
import { Field, type FieldProps, splitFieldProps } from "./Field";
import styles from "./Field.module.css";

export interface Option<T extends string | number> {
  value: T;
  label: string;
  disabled?: boolean;
  /** Shown under the label where there is room (radio cards), else as a tooltip. */
  hint?: string;
  icon?: ReactNode;
}

export interface SelectProps<T extends string | number> extends FieldProps {
  value: T | null;
  onChange: (value: T) => void;
  options: readonly Option<T>[];
  /** Shown while the value is none of the options. */
  placeholder?: string;
  disabled?: boolean;
  title?: string;
}

export function Select<T extends string | number>(props: SelectProps<T>) {
  const [field, { value, onChange, options, placeholder = "", ...select }] = splitFieldProps(props);
  const chosen = options.findIndex((option) => option.value === value);
  return (
    <Field {...field}>
      {(control) => (
        <select
          {...select}
          {...control}
          className={styles.select}
          value={chosen}
          onChange={(event) => {
            const option = options[Number(event.target.value)];
            if (option) onChange(option.value);
          }}
        >
          {chosen < 0 && (
            <option value={-1} disabled hidden>
              {placeholder}
            </option>
          )}
          {options.map((option, index) => (
            <option key={option.value} value={index} disabled={option.disabled} title={option.hint}>
              {option.label}
            </option>
          ))}
        </select>
      )}
    </Field>
  );
}
