import { type ReactNode, useContext } from "react";
import { createPortal } from "react-dom";
import { ChartNoticeContext } from "../notice-context";
import styles from "./ChartNotice.module.css";

interface Props {
  tone: "success" | "danger" | "warning";
  children: ReactNode;
}

/** A line at the top of the chart that lets the pointer through. */
export function ChartNotice({ tone, children }: Props) {
  const stack = useContext(ChartNoticeContext);
  const notice = (
    <div className={styles.notice} data-tone={tone} role="status">
      {children}
    </div>
  );
  return stack && createPortal(notice, stack);
}
