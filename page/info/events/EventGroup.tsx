import type { ReactNode } from "react";
import styles from "./EventList.module.css";

/** What an entry mostly takes, until it was on the screen once. */
const ENTRY_REM = 5;

interface Props<T> {
  entries: readonly T[];
  children(entry: T): ReactNode;
}

/** A list that costs nothing while it is scrolled out of sight. */
export const EventGroup = <T,>({ entries, children }: Props<T>) => (
  <ul className={styles.group} style={{ containIntrinsicHeight: `auto ${entries.length * ENTRY_REM}rem` }}>
    {entries.map(children)}
  </ul>
);
