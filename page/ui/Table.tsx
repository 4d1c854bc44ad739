import {
  type CSSProperties,
  type ReactNode,
  useCallback,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { classes } from "./classes";
import { ContextMenu, type MenuEntries } from "./Menu";
import styles from "./Table.module.css";
import { HeadCell, Row } from "./TableParts";
import { type Column, nextSort, type Sort, sortRows, template } from "./table-columns";
import { type CursorProps, useRowCursor } from "./use-row-cursor";
import { useShownRows } from "./use-shown-rows";

export interface TableProps<R> extends CursorProps<R> {
  label: string;
  /** Pass the same array at every rendering, because a new array makes all rows render again. */
  columns: readonly Column<R>[];
  rows: readonly R[];
  /** Shown if there are no rows. */
  empty?: ReactNode;
  onSortChange?: (sort: Sort | null) => void;
  /** What the rows were searched for. When this text changes, the table scrolls to the top. */
  search?: string;
  rowMenu?: (row: R) => MenuEntries;
  rowClass?: (row: R) => string | undefined;
  /** Returns true for a row that stays rendered while it is out of view, for example because the user types in it. */
  isKept?: (row: R) => boolean;
  /** Returns more content to show below a row. Pass the same function every time, or all rows render again. */
  detail?: (row: R) => ReactNode;
  /** True if the table is as high as all its rows, because an element around the table scrolls. */
  isInFlow?: boolean;
  /** True if there is less space between the columns. */
  isTight?: boolean;
  hasSmallText?: boolean;
  className?: string | undefined;
}

/** A table that the user can sort and scroll. If there are many rows, only the visible ones are rendered. */
export function Table<R>(props: TableProps<R>) {
  const { label, columns, rows, rowKey, empty, selected, onSelect, onActivate, rowMenu, rowClass, detail } = props;
  const id = useId();
  const scroller = useRef<HTMLDivElement>(null);
  const [sort, setSort] = useState<Sort | null>(null);
  const [widths, setWidths] = useState<Record<string, number>>({});
  const sorted = useMemo(() => sortRows(rows, columns, sort), [rows, columns, sort]);

  const { shown, before, after, head, measure, ...view } = useShownRows(sorted, rowKey, scroller, props.isKept);
  const { cursor, at, setCursor, onKeyDown } = useRowCursor(sorted, props, view);
  useLayoutEffect(() => {
    scroller.current?.scrollTo(0, 0);
  }, [props.search]);

  // The handlers of the rows never change, so that a change of one row makes only that row render again.
  const handlers = useRef({ onSelect, onActivate });
  handlers.current = { onSelect, onActivate };
  const choose = useCallback((row: R, key: string) => {
    setCursor(key);
    handlers.current.onSelect?.(row);
  }, []);
  const activate = useCallback((row: R) => handlers.current.onActivate?.(row), []);

  const sortByColumn = (column: Column<R>) => {
    const next = nextSort(sort, column);
    setSort(next);
    props.onSortChange?.(next);
  };

  const menuRow = useRef<R | null>(null);
  const body = (
    <div
      ref={scroller}
      className={classes(
        !props.isInFlow && styles.scroller,
        props.isTight && styles.tight,
        props.hasSmallText && styles.small,
        props.className,
      )}
      onContextMenuCapture={(event) => {
        const index = (event.target as Element).closest("[data-index]")?.getAttribute("data-index");
        // The menu key opens the menu of the row with the cursor. A right click outside the rows opens no menu.
        menuRow.current = sorted[index ? Number(index) : event.button === 2 ? -1 : at] ?? null;
        if (menuRow.current === null) event.preventDefault();
      }}
      style={{ "--columns": template(columns, widths) } as CSSProperties}
    >
      <table
        className={styles.table}
        // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: the user can select rows.
        role="grid"
        aria-label={label}
        aria-rowcount={sorted.length + 1}
        aria-activedescendant={shown.some(({ index }) => index === at) ? `${id}-${cursor}` : undefined}
        tabIndex={0}
        onKeyDown={onKeyDown}
      >
        <thead>
          <tr ref={head} aria-rowindex={1}>
            {columns.map((column) => (
              <HeadCell
                key={column.id}
                column={column}
                sort={sort?.column === column.id ? sort : null}
                onSort={column.sortBy ? () => sortByColumn(column) : undefined}
                onResize={(width, done) => {
                  const next = { ...widths, [column.id]: width };
                  scroller.current?.style.setProperty("--columns", template(columns, next));
                  if (done) setWidths(next);
                }}
              />
            ))}
          </tr>
        </thead>
        <tbody style={{ paddingTop: before, paddingBottom: after }}>
          {shown.map(({ index, gap }) => {
            const row = sorted[index] as R;
            const key = rowKey(row);
            return (
              <Row
                key={key}
                id={`${id}-${key}`}
                row={row}
                rowKey={key}
                index={index}
                gap={gap}
                columns={columns as readonly Column<unknown>[]}
                active={key === cursor}
                selected={onSelect ? key === selected : undefined}
                className={rowClass?.(row)}
                detail={detail as ((row: unknown) => ReactNode) | undefined}
                measure={detail && measure}
                choose={choose as (row: unknown, key: string) => void}
                activate={activate as (row: unknown) => void}
              />
            );
          })}
        </tbody>
      </table>
      {sorted.length === 0 && empty}
    </div>
  );
  if (!rowMenu) return body;
  const entries = () => {
    const menu = menuRow.current === null ? [] : rowMenu(menuRow.current);
    return typeof menu === "function" ? menu() : menu;
  };
  return <ContextMenu items={entries}>{body}</ContextMenu>;
}
