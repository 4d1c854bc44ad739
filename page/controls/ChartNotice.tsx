import { type ReactNode, useContext } from "react";
import { createPortal } from "react-dom";
import { classes } from "../ui";
import styles from "./ChartNotice.module.css";
import { ChartNoticeContext } from "./chart-notice-context";

interface Props {
  tone: "success" | "danger" | "warning" | "neutral";
  /** Shows the notice only after half a second. Use this for a state that usually ends sooner. */
  late?: boolean;
  /** The text for screen readers, if the visible text alone isn't clear. */
  label?: string;
  children: ReactNode;
}

/** Shows a notice at the top of the chart. Clicks reach the chart behind the notice, except on its buttons. */
export function ChartNotice({ tone, late, label, children }: Props) {
  const stack = useContext(ChartNoticeContext);
  const notice = (
    <div className={classes(styles.notice, late && styles.late)} data-tone={tone} role="status" aria-label={label}>
      {children}
    </div>
  );
  return stack && createPortal(notice, stack);
}
