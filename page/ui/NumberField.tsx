import { createContext, type InputHTMLAttributes, type MouseEvent, type ReactNode, useContext, useState } from "react";
import { classes } from "./classes";
import { lastDecimalStep, plainDecimal, plainNumber, stepDecimal } from "./decimal";
import { Field, type FieldProps, selectText, splitFieldProps } from "./Field";
import styles from "./Field.module.css";
import { type NumberFault, type NumberRules, readTyped, type Typed } from "./typed";

type Native = Omit<
  InputHTMLAttributes<HTMLInputElement>,
  "value" | "onChange" | "min" | "max" | "step" | "className" | "size" | "type"
>;

/** Returns the message that explains in the user's language why a typed text was refused. */
export const NumberFaultText = createContext<(why: NumberFault) => string>(({ art }) => art);

export interface NumberFieldProps extends FieldProps, Native, NumberRules {
  /**
   * - Order forms pass a string: the typed text itself, from `typedText`.
   * - Settings pass a number, or null for a setting that is off.
   */
  value: number | string | null;
  /**
   * Called for every typed character. Numbers are never rounded or limited.
   *
   * If the text in a settings field becomes invalid, as in "12x", `onChange` is called twice: first with the value from
   * before the typing, so that the setting doesn't stay at 12, and then with the error.
   */
  onChange: (typed: Typed) => void;
  /** The step of the arrow keys. Default: 1 at the last decimal of the current number, for example 0.01 for "0.05". */
  step?: number;
  /** The text after the number, for example "USDT", "%" or "Lot". */
  unit?: ReactNode;
}

interface Edit {
  /** The typed text. The field shows it until the field loses the focus. */
  text: string;
  /** The value that the field had before the user began to type. */
  before: string;
  /**
   * The `value` that the caller passed in response to `onChange`. If the caller passes another `value` later, the field
   * shows the new value instead of the typed text.
   */
  answer?: string;
  /**
   * True if the text was refused and the field has lost the focus. The field then shows its last valid value again, and
   * why the text was refused.
   */
  isLeft?: boolean;
}

/**
 * Selects the whole number after a click into the empty space before it, so that the user replaces the number. The
 * browser only puts the cursor in front of the number, and typing "2" would then turn 0.10 lots into 20.10.
 */
const selectFromStart = ({ currentTarget: field }: MouseEvent<HTMLInputElement>) => {
  if (field.selectionEnd === 0) field.select();
};

/**
 * Unselects the number when the user presses on it. Otherwise, the browser moves the cursor only after the event `click`,
 * which is too late for `selectFromStart`. Without the focus, the field would keep its selection.
 */
const unselect = ({ button, currentTarget: field }: MouseEvent<HTMLInputElement>) => {
  if (button !== 0) return;
  field.focus();
  field.setSelectionRange(field.selectionEnd, field.selectionEnd);
};

/** For every field whose text is a number at its right edge: a click beside the number selects it. */
export const SELECTS_NUMBER = { onMouseDown: unselect, onClick: selectFromStart, onContextMenu: selectFromStart };

/**
 * A field for a number with a decimal comma or point. The arrow keys change the number by one step, with Shift by ten
 * steps. The mouse wheel only scrolls the page, so that it can't change an order by accident.
 */
export function NumberField(props: NumberFieldProps) {
  const [field, { value, onChange, min, max, decimals, near, step, unit, ...input }] = splitFieldProps(props);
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
  const why = field.error ?? (meaning.is === "fault" ? say(meaning.why) : undefined);

  const change = (text: string, isStep = false) => {
    const typed = readTyped(text, rules);
    const before = current && !current.isLeft ? current.before : given;
    // If an arrow key has set a valid number, remember it. If the user then types an invalid text into a setting's
    // field, the setting gets this number again.
    setEdit({ text, before: isStep && typed.is === "number" ? text : before });
    if (isSetting && typed.is !== "number") onChange(readTyped(before));
    onChange(typed);
  };
  const move = (count: number) => {
    if (input.disabled || input.readOnly || number === null) return;
    change(stepDecimal(number, step ?? lastDecimalStep(number), count, min, max), true);
  };

  return (
    // The error is shown in place of the label, where it can be cut off or the label can be hidden. So the field's
    // tooltip shows the whole error, also to a user who comes to the field with the keyboard.
    <Field {...field} error={field.hideLabel ? undefined : why}>
      {(control) => (
        <span data-tooltip={why} className={classes(styles.box, styles.number, input.disabled && styles.disabled)}>
          <input
            ref={input.autoFocus ? selectText : undefined}
            autoComplete="off"
            spellCheck={false}
            {...input}
            {...control}
            {...(why !== undefined ? { "aria-invalid": true } : {})}
            aria-description={field.hideLabel && typeof why === "string" ? why : undefined}
            type="text"
            inputMode="decimal"
            value={shown}
            {...SELECTS_NUMBER}
            onChange={(event) => change(event.target.value)}
            onBlur={(event) => {
              // Show a valid number as it was understood, for example "1.5" for "1,5". If the field already shows why
              // an earlier text was refused, remove this message.
              if (meaning.is !== "fault" || current?.isLeft) setEdit(null);
              else if (isSetting) setEdit(current && { ...current, isLeft: true });
              // In an order form, an invalid text must stay, so that the user can correct it. If the caller has stored
              // the text, `given` contains it, and `edit` isn't needed. Otherwise, `given` is empty, so keep `edit`.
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
