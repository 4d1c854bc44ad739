import { type KeyboardEvent, useEffect, useState } from "react";

export interface CursorProps<R> {
  rowKey: (row: R) => string;
  /** The key of the selected row. If another row is selected, the cursor moves to that row. */
  selected?: string | null;
  /** Called when the user moves the cursor to a row with the keyboard. */
  onMove?: (row: R) => void;
  /** Called when the user clicks a row, or presses Space on it. */
  onSelect?: (row: R) => void;
  /** Called when the user double-clicks a row, or presses Enter on it. */
  onActivate?: (row: R) => void;
}

interface View {
  scrollTo(index: number): void;
  /** Returns how many rows fit below the table's header. */
  rowsInView(): number;
}

/** Manages the table's cursor: the row that the keyboard acts on. The arrow keys and similar keys move the cursor. */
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
    // Ignore keys that are pressed in a control inside a row.
    if (event.target !== event.currentTarget) return;
    const page = Math.max(1, rowsInView() - 1);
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
