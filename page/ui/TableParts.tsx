import { ChevronDown, ChevronUp } from "lucide-react";
import { type MouseEvent, memo, type PointerEvent, type ReactNode, useRef } from "react";
import { Cut } from "./Cut";
import { classes } from "./classes";
import styles from "./Table.module.css";
import type { Column, Sort } from "./table-columns";

const MIN_WIDTH = 32;

interface RowProps {
  id: string;
  row: unknown;
  rowKey: string;
  index: number;
  /** The space in px to leave above the row, for rows that aren't rendered. */
  gap: number;
  columns: readonly Column<unknown>[];
  active: boolean;
  selected: boolean | undefined;
  className: string | undefined;
  detail: ((row: unknown) => ReactNode) | undefined;
  measure: ((element: Element | null) => void) | undefined;
  choose: (row: unknown, key: string) => void;
  activate: (row: unknown) => void;
}

export const Row = memo(function Row(props: RowProps) {
  const { id, row, rowKey, index, gap, columns, active, selected, className, detail, measure, choose, activate } =
    props;
  const more = detail?.(row);
  return (
    <tr
      ref={measure}
      id={id}
      data-index={index}
      aria-rowindex={index + 2}
      aria-selected={selected}
      className={classes(styles.row, active && styles.active, selected && styles.selected, className)}
      style={gap > 0 ? { marginTop: gap } : undefined}
      onClick={(event) => isOnRow(event) && choose(row, rowKey)}
      onDoubleClick={(event) => isOnRow(event) && activate(row)}
    >
      {columns.map((column) => (
        <td key={column.id} className={styles[column.align ?? "left"]}>
          <Cell column={column} row={row} />
        </td>
      ))}
      {more && <td className={styles.detail}>{more}</td>}
    </tr>
  );
});

/**
 * Puts texts and numbers into `Cut`, because a table cell would cut them without showing an ellipsis. The first digits of
 * a long number would then be missing, so that a large loss looks like a small one.
 */
function Cell({ column, row }: Pick<RowProps, "row"> & { column: Column<unknown> }) {
  const content = column.cell(row);
  const isNumber = column.align === "right" && !column.fixed;
  return isNumber || typeof content === "string" ? <Cut>{content}</Cut> : content;
}

/** Returns true if the user clicked the row itself, not a control inside the row. */
const isOnRow = ({ target }: MouseEvent) => !(target as Element).closest("button, input, select, textarea, a, label");

interface HeadCellProps<R> {
  column: Column<R>;
  sort: Sort | null;
  onSort: (() => void) | undefined;
  onResize: (width: number, done: boolean) => void;
}

export function HeadCell<R>({ column, sort, onSort, onResize }: HeadCellProps<R>) {
  const cell = useRef<HTMLTableCellElement>(null);
  const startWidth = useRef<number | null>(null);
  const resize = (event: PointerEvent, done: boolean) => {
    if (startWidth.current === null) return;
    onResize(Math.max(MIN_WIDTH, startWidth.current + event.clientX), done);
    if (done) startWidth.current = null;
  };
  const order = sort ? (sort.descending ? "descending" : "ascending") : undefined;
  return (
    <th ref={cell} scope="col" aria-sort={order} className={styles[column.align ?? "left"]}>
      {onSort ? (
        <button type="button" className={styles.sort} data-tooltip={column.title} onClick={onSort}>
          <Cut>{column.header}</Cut>
          {sort && (sort.descending ? <ChevronDown /> : <ChevronUp />)}
        </button>
      ) : (
        <span data-tooltip={column.title} data-cut>
          {column.header}
        </span>
      )}
      {!column.fixed && (
        <span
          className={styles.grip}
          onPointerDown={(event) => {
            startWidth.current = (cell.current?.offsetWidth ?? 0) - event.clientX;
            event.currentTarget.setPointerCapture(event.pointerId);
          }}
          onPointerMove={(event) => resize(event, false)}
          onPointerUp={(event) => resize(event, true)}
          onPointerCancel={(event) => resize(event, true)}
        />
      )}
    </th>
  );
}
