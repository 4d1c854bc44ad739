import { Inbox, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "./Button";
import { classes } from "./classes";
import { Spinner } from "./Spinner";
import styles from "./Status.module.css";

export type Tone = "neutral" | "accent" | "up" | "down" | "warning" | "danger" | "info" | "success";

export interface EmptyStateProps {
  title: ReactNode;
  hint?: ReactNode;
  icon?: ReactNode;
  action?: ReactNode;
}

export function EmptyState({ title, hint, icon = <Inbox />, action }: EmptyStateProps) {
  return (
    <div className={styles.state}>
      <span className={styles.stateIcon}>{icon}</span>
      <div className={styles.stateTitle}>{title}</div>
      {hint && <div className={styles.stateHint}>{hint}</div>}
      {action}
    </div>
  );
}

/** Shows that something is loading. Appears only after 200 ms, so that it doesn't flash up during a quick load. */
export const LoadingState = ({ title }: { title?: ReactNode }) => (
  <div className={classes(styles.state, styles.late)}>
    <Spinner />
    {title && <div className={styles.stateTitle}>{title}</div>}
  </div>
);

export interface ErrorStateProps {
  title: ReactNode;
  detail?: ReactNode;
  onRetry?: () => void;
  retryLabel?: string;
  /** True if the message must fit into one line, for example in a toolbar. */
  inline?: boolean | undefined;
}

export function ErrorState({ title, detail, onRetry, retryLabel, inline }: ErrorStateProps) {
  return (
    <div className={classes(styles.state, styles.failed, inline && styles.inline)} role="alert">
      <span className={styles.stateIcon}>
        <TriangleAlert />
      </span>
      <div className={styles.stateTitle}>{title}</div>
      {detail && <div className={styles.stateHint}>{detail}</div>}
      {onRetry && retryLabel && (
        <Button size={inline ? "small" : "normal"} onClick={onRetry}>
          {retryLabel}
        </Button>
      )}
    </div>
  );
}

export interface BadgeProps {
  tone?: Tone;
  title?: string;
  children: ReactNode;
}

export const Badge = ({ tone = "neutral", title, children }: BadgeProps) => (
  <span className={styles.badge} data-tone={tone} data-tooltip={title}>
    {children}
  </span>
);

/** A small coloured dot. Not everyone can see its colour, so `label`, or a text next to the dot, must say the same. */
export const Dot = ({ tone = "neutral", label }: { tone?: Tone; label?: string }) => (
  <span
    className={styles.dot}
    data-tone={tone}
    {...(label ? { role: "img", "aria-label": label, "data-tooltip": label } : { "aria-hidden": true })}
  />
);

export interface NoticeProps {
  tone?: Tone;
  icon?: ReactNode;
  children: ReactNode;
  className?: string;
}

/** A highlighted message inside a panel or dialog. For a message that disappears after some time, use `toast`. */
export const Notice = ({ tone = "neutral", icon, children, className }: NoticeProps) => (
  <div
    className={classes(styles.notice, className)}
    data-tone={tone}
    role={tone === "danger" || tone === "warning" ? "alert" : undefined}
  >
    {icon}
    <div className={styles.noticeText}>{children}</div>
  </div>
);

export interface ProgressProps {
  label: string;
  /** From 0 to 1. Leave it out while the progress is unknown. */
  value?: number;
}

export const Progress = ({ label, value }: ProgressProps) => (
  <progress className={styles.progress} data-tone="accent" aria-label={label} value={value} max={1} />
);
