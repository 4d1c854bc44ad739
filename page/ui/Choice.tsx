import { RadioGroup as Radio, ToggleGroup } from "radix-ui";
import type { ReactNode } from "react";
import styles from "./Choice.module.css";
import { classes } from "./classes";
import type { Option } from "./Select";

interface CheckboxProps {
  label: ReactNode;
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled?: boolean;
  hint?: ReactNode;
  title?: string;
  className?: string;
}

export function Checkbox({ label, checked, onChange, disabled, hint, title, className }: CheckboxProps) {
  return (
    <label className={classes(styles.check, disabled && styles.disabled, className)} data-tooltip={title}>
      <input
        type="checkbox"
        className={styles.checkbox}
        checked={checked}
        disabled={disabled}
        onChange={(event) => onChange(event.target.checked)}
      />
      <span>
        {label}
        {hint && <span className={styles.hint}>{hint}</span>}
      </span>
    </label>
  );
}

interface ChoiceProps<T extends string | number> {
  /** The name of the group of options, for screen readers. */
  label: string;
  value: T | null;
  onChange: (value: T) => void;
  options: readonly Option<T>[];
  disabled?: boolean;
  className?: string;
}

export interface SegmentedProps<T extends string | number> extends ChoiceProps<T> {
  size?: "small" | "normal";
  /** True if the options together fill the whole width. */
  fill?: boolean;
}

/** Shows the options as a row of buttons. The button of the chosen option is highlighted. */
export function Segmented<T extends string | number>(props: SegmentedProps<T>) {
  const { label, value, onChange, options, disabled, className, size = "normal", fill } = props;
  return (
    <ToggleGroup.Root
      type="single"
      aria-label={label}
      className={classes(styles.segmented, styles[size], fill && styles.fill, className)}
      disabled={disabled}
      value={indexOf(options, value)}
      onValueChange={(index) => pick(options, index, onChange)}
    >
      {options.map((option, index) => (
        <ToggleGroup.Item
          key={option.value}
          value={String(index)}
          disabled={option.disabled}
          data-tooltip={option.hint}
        >
          {option.icon}
          {option.label}
        </ToggleGroup.Item>
      ))}
    </ToggleGroup.Root>
  );
}

export interface RadioGroupProps<T extends string | number> extends ChoiceProps<T> {
  /** "list" (default): options below each other. "row": side by side. "cards": framed, for options with a hint. */
  look?: "list" | "row" | "cards";
}

export function RadioGroup<T extends string | number>(props: RadioGroupProps<T>) {
  const { label, value, onChange, options, disabled, className, look = "list" } = props;
  return (
    <Radio.Root
      aria-label={label}
      className={classes(styles.radios, styles[look], className)}
      disabled={disabled}
      value={indexOf(options, value)}
      onValueChange={(index) => pick(options, index, onChange)}
    >
      {options.map((option, index) => (
        <Radio.Item key={option.value} value={String(index)} disabled={option.disabled} className={styles.radio}>
          <span className={styles.bullet} />
          <span>
            {option.label}
            {option.hint && <span className={styles.hint}>{option.hint}</span>}
          </span>
        </Radio.Item>
      ))}
    </Radio.Root>
  );
}

// Radix accepts only non-empty strings as values, so use the index of an option instead of its value.
const indexOf = <T extends string | number>(options: readonly Option<T>[], value: T | null) => {
  const index = options.findIndex((option) => option.value === value);
  return index < 0 ? "" : String(index);
};

function pick<T extends string | number>(options: readonly Option<T>[], index: string, onChange: (value: T) => void) {
  const option = index === "" ? undefined : options[Number(index)];
  if (option) onChange(option.value);
}
