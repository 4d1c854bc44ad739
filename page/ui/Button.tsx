import type { ButtonHTMLAttributes, ReactNode, Ref } from "react";
import styles from "./Button.module.css";
import { classes } from "./classes";
import { MONEY } from "./free-place";
import { Spinner } from "./Spinner";

type Native = Omit<ButtonHTMLAttributes<HTMLButtonElement>, "title">;

export interface ButtonProps extends Native {
  /** "buy" and "sell" are for buttons that send an order; "danger" for what can't be taken back. */
  variant?: "default" | "primary" | "danger" | "buy" | "sell" | "ghost";
  size?: "small" | "normal" | "large";
  icon?: ReactNode;
  /** Turns a spinner in place of its words and takes no press. */
  busy?: boolean;
  /** Highlights a button that switches something on. */
  pressed?: boolean;
  fill?: boolean;
  /** The tooltip; on a disabled button it says why it is off. */
  title?: string;
  ref?: Ref<HTMLButtonElement>;
}

const TRADING: readonly ButtonProps["variant"][] = ["buy", "sell", "danger"];

export function Button(props: ButtonProps) {
  const {
    variant = "default",
    size = "normal",
    icon,
    busy,
    pressed,
    fill,
    title,
    className,
    children,
    disabled,
    ...button
  } = props;
  return (
    <button
      type="button"
      {...button}
      className={classes(styles.button, styles[variant], styles[size], fill && styles.fill, className)}
      disabled={disabled || busy}
      aria-busy={busy || undefined}
      aria-pressed={pressed}
      data-tooltip={title}
      {...(TRADING.includes(variant) && MONEY)}
    >
      {icon}
      {children}
      {busy && <BusyMark />}
    </button>
  );
}

const BusyMark = () => (
  <span className={styles.busy}>
    <Spinner />
  </span>
);

export interface IconButtonProps extends Native {
  /** The button's name and tooltip. */
  label: string;
  icon: ReactNode;
  size?: "small" | "normal" | "large";
  variant?: "ghost" | "default" | "danger";
  pressed?: boolean;
  busy?: boolean;
  ref?: Ref<HTMLButtonElement>;
}

export function IconButton(props: IconButtonProps) {
  const { label, icon, size = "normal", variant = "ghost", pressed, busy, className, disabled, ...button } = props;
  return (
    <button
      type="button"
      {...button}
      className={classes(styles.button, styles.iconOnly, styles[variant], styles[size], className)}
      disabled={disabled || busy}
      aria-label={label}
      aria-busy={busy || undefined}
      aria-pressed={pressed}
      data-tooltip={label}
    >
      {icon}
      {busy && <BusyMark />}
    </button>
  );
}
