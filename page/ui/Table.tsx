import { type CSSProperties, type ReactNode, useCallback, useId, useMemo, useRef, useState } from "react";
import { classes } from "./classes";
import { ContextMenu, type MenuEntries } from "./Menu";
import styles from "./Table.module.css";
import { HeadCell, Row } from "./TableParts";
import { type Column, nextSort, type Sort, sortRows, template } from "./table-columns";
import { type CursorProps, useRowCursor } from "./use-row-cursor";
import { useShownRows } from "./use-shown-rows";

export interface TableProps<R> extends CursorProps<R> {
  label: string;
  /** Keep the same list between renders: rows render again when it changes. */
  columns: readonly Column<R>[];
  rows: readonly R[];
  /** Shown in place of the rows when there are none. */
  empty?: ReactNode;
  onSortChange?: (sort: Sort | null) => void;
  rowMenu?: (row: R) => MenuEntries;
  rowClass?: (row: R) => string | undefined;
  /** A further line under a row, as high as it needs. Rows render again when the function changes. */
  detail?: (row: R) => ReactNode;
  /** As high as its rows, for a place that scrolls itself. */
  isInFlow?: boolean;
  /** Its columns stand closer together. */
  isTight?: boolean;
  hasSmallText?: boolean;
  className?: string | undefined;
}

/** Fills its place and scrolls, unless the place does; of a long list only the visible rows exist. */
export function Table<R>(props: TableProps<R>) {
  const { label, columns, rows, rowKey, empty, selected, onSelect, onActivate, rowMenu, rowClass, detail } = props;
  const id = useId();
  const scroller = useRef<HTMLDivElement>(null);
  const [sort, setSort] = useState<Sort | null>(null);
  const [widths, setWidths] = useState<Record<string, number>>({});
  const sorted = useMemo(() => sortRows(rows, columns, sort), [rows, columns, sort]);

  const { first, count, before, after, head, measure, ...view } = useShownRows(sorted, rowKey, scroller);
  const { cursor, at, setCursor, onKeyDown } = useRowCursor(sorted, props, view);

  // Rows keep their handlers, so that a change of one row renders that row alone.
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
        // The menu key means the row of the cursor; a press beside the rows means none.
        menuRow.current = sorted[index ? Number(index) : event.button === 2 ? -1 : at] ?? null;
        if (menuRow.current === null) event.preventDefault();
      }}
      style={{ "--columns": template(columns, widths) } as CSSProperties}
    >
      <table
        className={styles.table}
        // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: one stop of the Tab key, the arrows move inside
        role="grid"
        aria-label={label}
        aria-rowcount={sorted.length + 1}
        aria-activedescendant={at >= first && at < first + count ? `${id}-${cursor}` : undefined}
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
          {sorted.slice(first, first + count).map((row, offset) => {
            const key = rowKey(row);
            return (
              <Row
                key={key}
                id={`${id}-${key}`}
                row={row}
                rowKey={key}
                index={first + offset}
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
