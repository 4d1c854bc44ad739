import { type InputHTMLAttributes, type ReactNode, type Ref, useState } from "react";
import { classes } from "./classes";
import { ownStep, plainDecimal, plainNumber, stepDecimal } from "./decimal";
import { Field, type FieldProps, splitFieldProps } from "./Field";
import styles from "./Field.module.css";

type Native = Omit<
  InputHTMLAttributes<HTMLInputElement>,
  "value" | "onChange" | "min" | "max" | "step" | "className" | "size" | "type"
>;

export interface NumberFieldProps extends FieldProps, Native {
  /** A number, its plain text ("0.25"), or nothing. */
  value: number | string | null;
  /** The number and its plain text; null and "" while the text is empty or no number. Nothing is ever rounded or clamped. */
  onChange: (value: number | null, text: string) => void;
  min?: number;
  max?: number;
  /** Without it the number's own last decimal counts. */
  step?: number;
  /** Stands behind the number: "USDT", "%", "Lot". */
  unit?: ReactNode;
  inputRef?: Ref<HTMLInputElement>;
}

/** Takes comma and point; arrow keys step, with Shift by ten. The wheel scrolls the page: it must never change an order. */
export function NumberField(props: NumberFieldProps) {
  const [field, { value, onChange, min, max, step, unit, inputRef, ...input }] = splitFieldProps(props);
  const given = value === null ? "" : typeof value === "number" ? plainNumber(value) : value;
  // What was typed stays on screen as long as it means the given value.
  const [typed, setTyped] = useState<string | null>(null);
  const read = typed === null ? null : plainDecimal(typed);
  const shown = typed !== null && sameNumber(read ?? "", given) ? typed : given;
  const number = plainDecimal(shown);
  const outside = number ? Number(number) < (min ?? -Infinity) || Number(number) > (max ?? Infinity) : number === null;

  const change = (text: string) => {
    const plain = plainDecimal(text) ?? "";
    setTyped(text);
    onChange(plain === "" ? null : Number(plain), plain);
  };
  const move = (count: number) => {
    if (!input.disabled && !input.readOnly && number !== null)
      change(stepDecimal(number, step ?? ownStep(number), count, min, max));
  };

  return (
    <Field {...field}>
      {(control) => (
        <span className={classes(styles.box, styles.number, input.disabled && styles.disabled)}>
          <input
            autoComplete="off"
            spellCheck={false}
            {...input}
            {...control}
            {...(outside ? { "aria-invalid": true } : {})}
            type="text"
            inputMode="decimal"
            ref={inputRef}
            value={shown}
            onChange={(event) => change(event.target.value)}
            onBlur={(event) => {
              // Showing the plain form tells how "1,5" was understood; a text that is no number stays for mending.
              if (read !== null) setTyped(null);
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

const sameNumber = (a: string, b: string) => a === b || (a !== "" && b !== "" && Number(a) === Number(b));
