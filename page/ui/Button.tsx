import type { ButtonHTMLAttributes, ReactNode, Ref } from "react";
import styles from "./Button.module.css";
import { classes } from "./classes";
import { MONEY } from "./free-place";
import { Spinner } from "./Spinner";

type Native = Omit<ButtonHTMLAttributes<HTMLButtonElement>, "title">;

export interface ButtonProps extends Native {
  /** "buy" and "sell": the button sends an order. "danger": the button does something that can't be undone. */
  variant?: "default" | "primary" | "danger" | "buy" | "sell" | "ghost";
  size?: "small" | "normal" | "large";
  icon?: ReactNode;
  /** True while the button's action is running. The button is then disabled and shows a spinner. */
  busy?: boolean;
  /** The button's text while `busy` is true. Default: the spinner covers the usual text. */
  busyText?: string;
  /** True if the button is switched on. Leave this out for a button that can't be switched on and off. */
  pressed?: boolean;
  fill?: boolean;
  /** The tooltip. If the button is disabled, the tooltip should say why. */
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
    busyText,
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
      {...(TRADING.includes(variant) && MONEY)}
      {...button}
      className={classes(styles.button, styles[variant], styles[size], fill && styles.fill, className)}
      disabled={disabled || busy}
      aria-busy={busy || undefined}
      aria-pressed={pressed}
      // A disabled button can't have the focus, so its tooltip never opens for a keyboard user.
      aria-description={disabled ? title : undefined}
      data-tooltip={title}
    >
      {busy && busyText ? (
        <>
          <Spinner />
          {busyText}
        </>
      ) : (
        <>
          {icon}
          {children}
          {busy && <BusyMark />}
        </>
      )}
    </button>
  );
}

const BusyMark = () => (
  <span className={styles.busy}>
    <Spinner />
  </span>
);

export interface IconButtonProps extends Native {
  /** The tooltip, and the button's name for screen readers. */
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
