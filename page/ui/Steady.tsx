import type { ReactNode } from "react";
import { classes } from "./classes";
import styles from "./Steady.module.css";

/**
 * A place for a text that changes while the user types, such as a calculated value or a warning. The place always has
 * the same size, even without a text, so that no field or button below moves. A text that is too long ends in an
 * ellipsis, and its tooltip shows the whole text.
 */
export const SteadyLine = ({ className, children }: { className?: string | undefined; children?: ReactNode }) => (
  <div className={classes(styles.line, className)} data-cut>
    {children}
  </div>
);

interface CoveredProps {
  /** The error. Undefined if there is none. */
  by: ReactNode;
  id?: string;
  className?: string | undefined;
  children: ReactNode;
}

/** Shows a text, or an error in its place. The place keeps the size of the text, so that nothing around it moves. */
export const Covered = ({ by, id, className, children }: CoveredProps) => (
  <span className={classes(styles.covered, className)}>
    {children}
    {by && (
      <span id={id} className={styles.error} role="alert" data-cut>
        {by}
      </span>
    )}
  </span>
);
