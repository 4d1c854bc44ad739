import type { ReactNode } from "react";
import styles from "./Cut.module.css";
import { classes } from "./classes";

/** Shows a text on one line. A text that doesn't fit ends in an ellipsis, and its tooltip shows the whole text. */
export const Cut = ({ children, className }: { children: ReactNode; className?: string | undefined }) => (
  <span className={classes(styles.cut, className)} data-cut>
    {children}
  </span>
);

/** How many letters at the end of a long name stay visible, if there is room for them. */
const END = 12;

/**
 * Shows an account's name on one line. If the name doesn't fit, its middle is left out, because the names of two accounts
 * at the same broker often differ only at the end.
 */
export const CutName = ({ children: name }: { children: string }) =>
  name.length < 30 ? (
    <Cut>{name}</Cut>
  ) : (
    <span className={styles.name} data-cut>
      <span className={styles.cut}>{name.slice(0, -END)}</span>
      <span>{name.slice(-END)}</span>
    </span>
  );
