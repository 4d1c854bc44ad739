import { createContext, type InputHTMLAttributes, type ReactNode, type Ref, useContext, useState } from "react";
import { classes } from "./classes";
import { ownStep, plainDecimal, plainNumber, stepDecimal } from "./decimal";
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
  /** A number, what `typedText` has made of a text, or nothing. */
  value: number | string | null;
  /** Nothing is ever rounded or clamped. Whoever keeps a setting takes a number alone. */
  onChange: (typed: Typed) => void;
  /** Without it the number's own last decimal counts. */
  step?: number;
  /** Stands behind the number: "USDT", "%", "Lot". */
  unit?: ReactNode;
  inputRef?: Ref<HTMLInputElement>;
}

/** Takes comma and point; arrow keys step, with Shift by ten. The wheel scrolls the page: it must never change an order. */
export function NumberField(props: NumberFieldProps) {
  const [field, { value, onChange, min, max, decimals, near, step, unit, inputRef, ...input }] = splitFieldProps(props);
  const rules = { min, max, decimals, near };
  const given = value === null ? "" : typeof value === "number" ? plainNumber(value) : value;
  // What was typed stays on screen while the field has the focus, whatever its owner keeps of it, and gives way to any
  // value that comes from elsewhere.
  const [typed, setTyped] = useState<{ text: string; answer?: string } | null>(null);
  if (typed) typed.answer ??= given;
  const shown = typed?.answer === given ? typed.text : given;
  const number = plainDecimal(shown);
  const meaning = readTyped(shown, rules);
  const say = useContext(NumberFaultText);
  const why = meaning.is === "fault" ? say(meaning.why) : undefined;

  const change = (text: string) => {
    setTyped({ text });
    onChange(readTyped(text, rules));
  };
  const move = (count: number) => {
    if (!input.disabled && !input.readOnly && number !== null)
      change(stepDecimal(number, step ?? ownStep(number), count, min, max));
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
              // Shows what is kept, and how "1,5" was understood; a text that nothing was kept of stays for mending.
              if (given !== "" || meaning.is !== "fault") setTyped(null);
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
