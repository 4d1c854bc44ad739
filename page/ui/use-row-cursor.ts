import { type KeyboardEvent, useEffect, useState } from "react";

export interface CursorProps<R> {
  rowKey: (row: R) => string;
  /** The cursor goes where it does. */
  selected?: string | null;
  /** The keys have moved the cursor to a row. */
  onMove?: (row: R) => void;
  /** A click or Space. */
  onSelect?: (row: R) => void;
  /** A double click or Enter. */
  onActivate?: (row: R) => void;
}

interface View {
  scrollTo(index: number): void;
  /** As many as fit below each other, the head included. */
  rowsInView(): number;
}

/** The one row that the keys mean; they move it from row to row. */
export function useRowCursor<R>(
  rows: readonly R[],
  { rowKey, selected, onMove, onSelect, onActivate }: CursorProps<R>,
  { scrollTo, rowsInView }: View,
) {
  const [cursor, setCursor] = useState<string | null>(null);
  useEffect(() => {
    if (selected) setCursor(selected);
  }, [selected]);

  const at = cursor === null ? -1 : rows.findIndex((row) => rowKey(row) === cursor);
  const moveTo = (index: number) => {
    const next = Math.min(Math.max(index, 0), rows.length - 1);
    const row = rows[next];
    if (!row) return;
    setCursor(rowKey(row));
    onMove?.(row);
    scrollTo(next);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Keys typed into a control inside a row are not for the table.
    if (event.target !== event.currentTarget) return;
    const page = Math.max(1, rowsInView() - 2);
    const row = rows[at];
    const moves: Record<string, () => void> = {
      ArrowDown: () => moveTo(at + 1),
      ArrowUp: () => moveTo(at < 0 ? rows.length - 1 : at - 1),
      PageDown: () => moveTo(at + page),
      PageUp: () => moveTo(at - page),
      Home: () => moveTo(0),
      End: () => moveTo(rows.length - 1),
      " ": () => row && onSelect?.(row),
      Enter: () => row && onActivate?.(row),
    };
    const move = moves[event.key];
    if (!move) return;
    event.preventDefault();
    move();
  };
  return { cursor, at, setCursor, onKeyDown };
}
