import { Field, type FieldProps, splitFieldProps } from "./Field";
import styles from "./Field.module.css";

export interface ColorFieldProps extends FieldProps {
  /** A colour such as "#12ab9f". For a value in any other form, the field shows `fallback`. */
  value: string | null | undefined;
  fallback?: string;
  onChange: (value: string) => void;
}

export function ColorField(props: ColorFieldProps) {
  const [field, { value, fallback, onChange }] = splitFieldProps({ layout: "inline", ...props });
  return (
    <Field {...field}>
      {(control) => (
        <input
          type="color"
          {...control}
          className={styles.color}
          value={hexColorOr(value, hexColorOr(fallback, "#000000"))}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </Field>
  );
}

/** Returns the colour if it has the form "#12ab9f", otherwise the fallback. Colour pickers accept no other form. */
export const hexColorOr = (value: string | null | undefined, fallback: string): string =>
  value && /^#[0-9a-f]{6}$/i.test(value) ? value : fallback;
