import { Eye, EyeOff, Search } from "lucide-react";
import {
  type InputHTMLAttributes,
  type MouseEvent,
  type ReactNode,
  type TextareaHTMLAttributes,
  useState,
} from "react";
import { classes } from "./classes";
import { Field, type FieldProps, selectText, splitFieldProps } from "./Field";
import styles from "./Field.module.css";

type Native<E> = Omit<E, "value" | "onChange" | "prefix" | "className" | "size">;

export interface TextFieldProps extends FieldProps, Native<InputHTMLAttributes<HTMLInputElement>> {
  value: string;
  onChange: (value: string) => void;
  /** An icon or a short text inside the field, before the typed text. */
  prefix?: ReactNode;
  suffix?: ReactNode;
}

export function TextField(props: TextFieldProps) {
  const [field, { value, onChange, prefix, suffix, ...input }] = splitFieldProps(props);
  return (
    <Field {...field}>
      {(control) => (
        <span className={classes(styles.box, input.disabled && styles.disabled)}>
          {prefix && <span className={styles.affix}>{prefix}</span>}
          <input
            ref={input.autoFocus ? selectText : undefined}
            type="text"
            autoComplete="off"
            spellCheck={false}
            {...input}
            {...control}
            value={value}
            onChange={(event) => onChange(event.target.value)}
          />
          {suffix && <span className={styles.affix}>{suffix}</span>}
        </span>
      )}
    </Field>
  );
}

/**
 * Selects the text of the last search when a click brings the cursor into the field, so that typing replaces the text.
 * While the cursor is in the field, a click places it between the letters.
 */
const selectOnEntry = (event: MouseEvent<HTMLInputElement>) => {
  const { currentTarget: field } = event;
  if (field === document.activeElement || event.button !== 0) return;
  // Without this line, the browser would then place the cursor in the field, and unselect the text again.
  event.preventDefault();
  field.focus();
  field.select();
};

export const SearchField = (props: Omit<TextFieldProps, "prefix" | "onMouseDown">) => (
  <TextField prefix={<Search />} onMouseDown={selectOnEntry} {...props} />
);

export interface SecretFieldProps extends TextFieldProps {
  showLabel: string;
  hideSecretLabel: string;
}

/** A field for a password or key. The typed text is hidden until the user presses the button in the field. */
export function SecretField({ showLabel, hideSecretLabel, ...field }: SecretFieldProps) {
  const [shown, setShown] = useState(false);
  const label = shown ? hideSecretLabel : showLabel;
  return (
    <TextField
      autoComplete="new-password"
      {...field}
      type={shown ? "text" : "password"}
      suffix={
        <button
          type="button"
          className={styles.reveal}
          aria-label={label}
          aria-pressed={shown}
          data-tooltip={label}
          onClick={() => setShown(!shown)}
        >
          {shown ? <EyeOff /> : <Eye />}
        </button>
      }
    />
  );
}

export interface TextAreaProps extends FieldProps, Native<TextareaHTMLAttributes<HTMLTextAreaElement>> {
  value: string;
  onChange: (value: string) => void;
}

/**
 * The `ref` of a text area with `autoFocus`. Places the cursor after the text, so that the user can continue it. The
 * browser would place the cursor before the text.
 */
const continueText = (field: HTMLTextAreaElement | null): void =>
  field?.setSelectionRange(field.value.length, field.value.length);

export function TextArea(props: TextAreaProps) {
  const [field, { value, onChange, ...input }] = splitFieldProps(props);
  return (
    <Field {...field}>
      {(control) => (
        <textarea
          ref={input.autoFocus ? continueText : undefined}
          rows={3}
          {...input}
          {...control}
          className={styles.area}
          value={value}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </Field>
  );
}
