import type { ReactNode } from "react";
import styles from "./EventList.module.css";

/** The estimated height of an entry. The browser uses it until the group has been on the screen once. */
const ENTRY_REM = 5;

interface Props<T> {
  entries: readonly T[];
  children(entry: T): ReactNode;
}

/** A part of a long list. While it is scrolled out of view, the browser neither lays it out nor paints it. */
export const EventGroup = <T,>({ entries, children }: Props<T>) => (
  <ul className={styles.group} style={{ containIntrinsicHeight: `auto ${entries.length * ENTRY_REM}rem` }}>
    {entries.map(children)}
  </ul>
);
