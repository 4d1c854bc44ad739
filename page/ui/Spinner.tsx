import { classes } from "./classes";
import styles from "./Spinner.module.css";

export interface SpinnerProps {
  /** The text for screen readers. Leave it out if a visible text beside the spinner says the same. */
  label?: string;
  size?: "small" | "large";
}

export const Spinner = ({ label, size = "small" }: SpinnerProps) => (
  <span
    className={classes(styles.spinner, styles[size])}
    {...(label ? { role: "status", "aria-label": label } : { "aria-hidden": true })}
  />
);
