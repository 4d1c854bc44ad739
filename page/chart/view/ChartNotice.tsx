import { type ReactNode, useContext } from "react";
import { createPortal } from "react-dom";
import { classes } from "../../ui";
import { ChartNoticeContext } from "../notice-context";
import styles from "./ChartNotice.module.css";

interface Props {
  tone: "success" | "danger" | "warning" | "neutral";
  /** For what is mostly over before it need be said. */
  late?: boolean;
  children: ReactNode;
}

/** A line at the top of the chart that lets the pointer through. */
export function ChartNotice({ tone, late, children }: Props) {
  const stack = useContext(ChartNoticeContext);
  const notice = (
    <div className={classes(styles.notice, late && styles.late)} data-tone={tone} role="status">
      {children}
    </div>
  );
  return stack && createPortal(notice, stack);
}
