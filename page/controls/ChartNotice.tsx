import { type ReactNode, useContext } from "react";
import { createPortal } from "react-dom";
import { classes } from "../ui";
import styles from "./ChartNotice.module.css";
import { ChartNoticeContext } from "./chart-notice-context";

interface Props {
  tone: "success" | "danger" | "warning" | "neutral";
  /** For what is mostly over before it need be said. */
  late?: boolean;
  /** For screen readers, where the words alone say too little. */
  label?: string;
  children: ReactNode;
}

/** A line at the top of the chart that lets the pointer through. */
export function ChartNotice({ tone, late, label, children }: Props) {
  const stack = useContext(ChartNoticeContext);
  const notice = (
    <div className={classes(styles.notice, late && styles.late)} data-tone={tone} role="status" aria-label={label}>
      {children}
    </div>
  );
  return stack && createPortal(notice, stack);
}
