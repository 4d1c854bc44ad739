import { Field, type FieldProps, splitFieldProps } from "./Field";
import styles from "./Field.module.css";

export interface ColorFieldProps extends FieldProps {
  /** "#rrggbb"; the fallback is shown for anything else. */
  value: string | null | undefined;
  fallback?: string;
  onChange: (value: string) => void;
  disabled?: boolean;
}

export function ColorField(props: ColorFieldProps) {
  const [field, { value, fallback, onChange, disabled }] = splitFieldProps({ layout: "inline", ...props });
  return (
    <Field {...field}>
      {(control) => (
        <input
          type="color"
          {...control}
          className={styles.color}
          disabled={disabled}
          value={hexColorOr(value, hexColorOr(fallback, "#000000"))}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </Field>
  );
}

/** The colour when it is "#rrggbb", the only form that the platform's colour picker takes, else the fallback. */
export const hexColorOr = (value: string | null | undefined, fallback: string): string =>
  value && /^#[0-9a-f]{6}$/i.test(value) ? value : fallback;
