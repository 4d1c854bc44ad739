import { classes } from "./classes";
import styles from "./Spinner.module.css";

export interface SpinnerProps {
  /** Read out; without one the spinner is decoration beside a text that says the same. */
  label?: string;
  size?: "small" | "large";
}

export const Spinner = ({ label, size = "small" }: SpinnerProps) => (
  <span
    className={classes(styles.spinner, styles[size])}
    {...(label ? { role: "status", "aria-label": label } : { "aria-hidden": true })}
  />
);
