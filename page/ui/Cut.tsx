import type { ReactNode } from "react";
import styles from "./Cut.module.css";
import { classes } from "./classes";

/** Shows a text on one line. A text that doesn't fit ends in an ellipsis, and its tooltip shows the whole text. */
export const Cut = ({ children, className }: { children: ReactNode; className?: string | undefined }) => (
  <span className={classes(styles.cut, className)} data-cut>
    {children}
  </span>
);
