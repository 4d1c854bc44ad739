import { type MouseEvent, type ReactNode, useId } from "react";
import { classes } from "./classes";
import styles from "./Field.module.css";
import { Covered } from "./Steady";

export interface FieldProps {
  /** Also needed with `hideLabel`, because screen readers need a name for every control. */
  label: string;
  hideLabel?: boolean;
  /** A text below the control. It must not change while the user types, because that would move what is below. */
  hint?: ReactNode;
  /** Covers the label, so that nothing moves when the error appears or disappears while the user types. */
  error?: ReactNode;
  /** "stacked" (default): the label is above the control. "inline": the label is to the left of the control. */
  layout?: "stacked" | "inline";
  className?: string;
}

/** Splits the props of a component into those for `Field` and those for the control inside it. */
export function splitFieldProps<P extends FieldProps>(props: P): [FieldProps, Omit<P, keyof FieldProps>] {
  const { label, hideLabel, hint, error, layout, className, ...control } = props;
  return [{ label, hideLabel, hint, error, layout, className }, control];
}

export interface ControlProps {
  id: string;
  "aria-label"?: string;
  "aria-invalid"?: true;
  "aria-describedby"?: string;
}

/**
 * The `ref` of a field with `autoFocus`. Selects the field's text once, when the field appears, so that typing replaces
 * it. Don't select it in `onFocus`: the field also gets the focus when the user returns from another window, and the
 * next letter would replace what the user has typed before.
 */
export const selectText = (field: HTMLInputElement | null): void => field?.select();

/**
 * Selects the field's text after a click on the label, as a click beside the text does. The browser only puts the cursor
 * at the end, and typing "2" would turn 0.10 lots into 0.102.
 */
function selectField(event: MouseEvent<HTMLLabelElement>): void {
  const { control } = event.currentTarget;
  if (!(control instanceof HTMLInputElement) || control.type !== "text") return;
  event.preventDefault();
  control.focus();
  control.select();
}

interface Props extends FieldProps {
  children: (control: ControlProps) => ReactNode;
}

/** Shows a control with its label, and its error or hint. Connects them for screen readers. */
export function Field({ label, hideLabel, hint, error, layout = "stacked", className, children }: Props) {
  const id = useId();
  const control: ControlProps = {
    id,
    ...(hideLabel ? { "aria-label": label } : {}),
    ...(error ? { "aria-invalid": true } : {}),
    ...(error || hint ? { "aria-describedby": `${id}-note` } : {}),
  };
  return (
    <div className={classes(styles.field, styles[layout], className)}>
      {!hideLabel && (
        <Covered by={error} id={`${id}-note`} className={styles.label}>
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: keyboard users reach the field itself. */}
          <label htmlFor={id} onClick={selectField}>
            {label}
          </label>
        </Covered>
      )}
      {children(control)}
      {hint && (
        <div id={error ? undefined : `${id}-note`} className={styles.hint}>
          {hint}
        </div>
      )}
    </div>
  );
}
