import { createContext, type InputHTMLAttributes, type ReactNode, type Ref, useContext, useState } from "react";
import { classes } from "./classes";
import { lastDecimalStep, plainDecimal, plainNumber, stepDecimal } from "./decimal";
import { Field, type FieldProps, splitFieldProps } from "./Field";
import styles from "./Field.module.css";
import { type NumberFault, type NumberRules, readTyped, type Typed } from "./typed";

type Native = Omit<
  InputHTMLAttributes<HTMLInputElement>,
  "value" | "onChange" | "min" | "max" | "step" | "className" | "size" | "type"
>;

/** Says a fault in the user's language. */
export const NumberFaultText = createContext<(why: NumberFault) => string>(({ art }) => art);

export interface NumberFieldProps extends FieldProps, Native, NumberRules {
  /**
   * - Orders pass a string: the typed text itself, from `typedText`.
   * - Settings pass a number, or null for a setting that is off. If the user types a text that isn't a number, the field
   *   first calls `onChange` with the old value, because the beginning of the text may have been taken as a number.
   */
  value: number | string | null;
  /** Called for every typed character. Numbers are never rounded or limited. */
  onChange: (typed: Typed) => void;
  /** Without it the number's own last decimal counts. */
  step?: number;
  /** Stands behind the number: "USDT", "%", "Lot". */
  unit?: ReactNode;
  inputRef?: Ref<HTMLInputElement>;
}

interface Edit {
  /** The typed text. The field shows it until the field loses the focus. */
  text: string;
  /** The value from before the typing. */
  before: string;
  /** The value that the field got after `onChange`. */
  answer?: string;
  /** True if the text was refused and the field has lost the focus. The field shows its value, and why it refused the text. */
  isLeft?: boolean;
}

/** Takes comma and point; arrow keys step, with Shift by ten. The wheel scrolls the page: it must never change an order. */
export function NumberField(props: NumberFieldProps) {
  const [field, { value, onChange, min, max, decimals, near, step, unit, inputRef, ...input }] = splitFieldProps(props);
  const rules = { min, max, decimals, near };
  const isSetting = typeof value !== "string";
  const given = value === null ? "" : typeof value === "number" ? plainNumber(value) : value;
  const [edit, setEdit] = useState<Edit | null>(null);
  if (edit) edit.answer ??= given;
  // If the value was changed elsewhere, the field shows that value instead of the typed text.
  const current = edit?.answer === given ? edit : null;
  const shown = current && !current.isLeft ? current.text : given;
  const number = plainDecimal(shown);
  const meaning = readTyped(current?.text ?? given, rules);
  const say = useContext(NumberFaultText);
  const why = meaning.is === "fault" ? say(meaning.why) : undefined;

  const change = (text: string, before = current && !current.isLeft ? current.before : given) => {
    setEdit({ text, before });
    const typed = readTyped(text, rules);
    if (isSetting && typed.is !== "number") onChange(readTyped(before));
    onChange(typed);
  };
  const move = (count: number) => {
    if (input.disabled || input.readOnly || number === null) return;
    const next = stepDecimal(number, step ?? lastDecimalStep(number), count, min, max);
    change(next, next);
  };

  return (
    // In a row of controls there is no room below the field.
    <Field {...field} error={field.error ?? (field.hideLabel ? undefined : why)}>
      {(control) => (
        <span
          data-tooltip={field.hideLabel ? why : undefined}
          className={classes(styles.box, styles.number, input.disabled && styles.disabled)}
        >
          <input
            autoComplete="off"
            spellCheck={false}
            {...input}
            {...control}
            {...(why !== undefined ? { "aria-invalid": true } : {})}
            type="text"
            inputMode="decimal"
            ref={inputRef}
            value={shown}
            onChange={(event) => change(event.target.value)}
            onBlur={(event) => {
              // The field now shows the value as it was understood, for example "1.5" for "1,5".
              if (meaning.is !== "fault" || current?.isLeft) setEdit(null);
              else if (isSetting) setEdit(current && { ...current, isLeft: true });
              // An order's refused text stays, so that the user can correct it.
              else if (given !== "") setEdit(null);
              input.onBlur?.(event);
            }}
            onKeyDown={(event) => {
              input.onKeyDown?.(event);
              if (event.defaultPrevented || (event.key !== "ArrowUp" && event.key !== "ArrowDown")) return;
              event.preventDefault();
              move((event.key === "ArrowUp" ? 1 : -1) * (event.shiftKey ? 10 : 1));
            }}
          />
          {unit && <span className={styles.affix}>{unit}</span>}
          <span className={styles.steppers} aria-hidden>
            <button type="button" tabIndex={-1} disabled={input.disabled} onClick={() => move(1)} />
            <button type="button" tabIndex={-1} disabled={input.disabled} onClick={() => move(-1)} />
          </span>
        </span>
      )}
    </Field>
  );
}
