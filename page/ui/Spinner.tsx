import styles from "./Spinner.module.css";

export interface SpinnerProps {
  /** The text for screen readers. Leave it out if a visible text beside the spinner says the same. */
  label?: string;
}

export const Spinner = ({ label }: SpinnerProps) => (
  <span className={styles.spinner} {...(label ? { role: "status", "aria-label": label } : { "aria-hidden": true })} />
);
