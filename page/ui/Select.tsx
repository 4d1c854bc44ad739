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
  /** A list shows neighbours of the same group under its name. */
  group?: string;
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
          {/* What shows the choice, in place of the browser's own, which breaks it into lines. */}
          <button
            type="button"
            className={styles.chosen}
            aria-hidden
            data-text={options[chosen]?.label ?? placeholder}
          />
          {chosen < 0 && (
            <option value={-1} disabled hidden>
              {placeholder}
            </option>
          )}
          {groupsOf(options).map(([group, entries]) => {
            const items = entries.map(([index, option]) => (
              <option key={option.value} value={index} disabled={option.disabled} title={option.hint}>
                {option.label}
              </option>
            ));
            return group === undefined ? (
              items
            ) : (
              <optgroup key={group} label={group}>
                {items}
              </optgroup>
            );
          })}
        </select>
      )}
    </Field>
  );
}

type Entry<T extends string | number> = [index: number, option: Option<T>];

function groupsOf<T extends string | number>(options: readonly Option<T>[]): [string | undefined, Entry<T>[]][] {
  const groups: [string | undefined, Entry<T>[]][] = [];
  options.forEach((option, index) => {
    const last = groups.at(-1);
    if (last && last[0] === option.group) last[1].push([index, option]);
    else groups.push([option.group, [[index, option]]]);
  });
  return groups;
}
