import type { ReactNode } from "react";
import { classes } from "../../../ui";
import styles from "./CryptoPanel.module.css";

interface Figure {
  label: string;
  value: ReactNode;
  title?: string;
  /** Set for a profit or loss. Its sign decides the colour of the value. */
  result?: number | null;
  /** True if the figure may be hidden when the panel has little height. */
  isSpare?: boolean;
}

/** A list of names and their numbers. The numbers are aligned in a column. */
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
