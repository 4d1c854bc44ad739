import type { ReactNode } from "react";
import { Field, type FieldProps, splitFieldProps } from "./Field";
import styles from "./Field.module.css";

export interface Option<T extends string | number> {
  value: T;
  label: string;
  disabled?: boolean;
  /** An explanation. `RadioGroup` shows it below the label; `Select` and `Segmented` show it as a tooltip. */
  hint?: string;
  icon?: ReactNode;
  /** The heading that `Select` shows above neighbouring options of the same group. */
  group?: string;
}

export interface SelectProps<T extends string | number> extends FieldProps {
  value: T | null;
  onChange: (value: T) => void;
  options: readonly Option<T>[];
  /** Shown if `value` isn't one of the options. */
  placeholder?: string;
  title?: string;
}

export function Select<T extends string | number>(props: SelectProps<T>) {
  const [field, { value, onChange, options, placeholder = "", title }] = splitFieldProps(props);
  const chosen = options.findIndex((option) => option.value === value);
  return (
    <Field {...field}>
      {(control) => (
        <select
          {...control}
          title={title}
          className={styles.select}
          value={chosen}
          onChange={(event) => {
            const option = options[Number(event.target.value)];
            if (option) onChange(option.value);
          }}
        >
          {/* Shows the chosen label on one line. The browser's own display would wrap a long label. */}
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
