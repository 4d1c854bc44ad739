import type { ReactNode } from "react";
import { classes } from "../../../ui";
import styles from "./CryptoPanel.module.css";

interface Figure {
  label: string;
  value: ReactNode;
  title?: string;
  /** Of a result: it is won or lost. */
  result?: number | null;
  /** A low panel does without it. */
  isSpare?: boolean;
}

/** Names and numbers, the numbers in a column. */
export const Figures = ({ of, isWide }: { of: readonly Figure[]; isWide?: boolean }) => (
  <dl className={classes(styles.figures, isWide && styles.wide)}>
    {of.map(({ label, value, title, result, isSpare }) => (
      <div key={label} data-tooltip={title} className={isSpare ? styles.spare : undefined}>
        <dt>{label}</dt>
        <dd className={colourOf(result)}>{value}</dd>
      </div>
    ))}
  </dl>
);

export const colourOf = (result: number | null | undefined): string | undefined =>
  typeof result === "number" ? (result < 0 ? styles.down : styles.up) : undefined;
