import type { ReactNode } from "react";
import styles from "./Cut.module.css";
import { classes } from "./classes";

/** A name that is cut with an ellipsis where it has no room, and then whole in its tooltip. */
export const Cut = ({ children, className }: { children: ReactNode; className?: string | undefined }) => (
  <span className={classes(styles.cut, className)} data-cut>
    {children}
  </span>
);
