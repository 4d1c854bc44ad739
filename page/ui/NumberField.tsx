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
  // What was typed stays on screen while the field has the focus, whatever its owner keeps of it, and gives way to any
  // value that comes from elsewhere.
  const [typed, setTyped] = useState<{ text: string; answer?: string } | null>(null);
  if (typed) typed.answer ??= given;
  const shown = typed?.answer === given ? typed.text : given;
  const number = plainDecimal(shown);
  const outside = number ? Number(number) < (min ?? -Infinity) || Number(number) > (max ?? Infinity) : number === null;

  const change = (text: string) => {
    const plain = plainDecimal(text) ?? "";
    setTyped({ text });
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
              // Shows what is kept, and how "1,5" was understood; a text that nothing was kept of stays for mending.
              if (given !== "" || plainDecimal(shown) !== null) setTyped(null);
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
