import type { ReactNode } from "react";

export interface Column<R> {
  id: string;
  header: ReactNode;
  cell: (row: R) => ReactNode;
  /** Use "right" for numbers. Default: "left". */
  align?: "left" | "right" | "center";
  /** The minimum width in px at the normal text size. Columns share the remaining space. Default: 80. */
  width?: number;
  /** True if the column always keeps its width, for example because it contains only buttons. */
  fixed?: boolean;
  /** Returns the value to sort a row by. Rows without a value come last. Default: users can't sort by this column. */
  sortBy?: (row: R) => number | string | null | undefined;
  title?: string;
}

export interface Sort {
  column: string;
  descending: boolean;
}

/** Returns the sorting after a click on a column's header. The third click restores the original order. */
export function nextSort<R>(sort: Sort | null, { id, align }: Column<R>): Sort | null {
  // Sort numbers in descending order first, because users usually look for the largest ones.
  const downFirst = align === "right";
  if (sort?.column !== id) return { column: id, descending: downFirst };
  return sort.descending === downFirst ? { column: id, descending: !downFirst } : null;
}

const BASE_TEXT = 13;

/** Returns the CSS value for `grid-template-columns`. `widths` are the widths in px that the user has chosen. */
export function template<R>(columns: readonly Column<R>[], widths: Record<string, number>): string {
  return columns
    .map(({ id, width = 80, fixed }) => {
      if (widths[id]) return `${widths[id]}px`;
      const size = `${(width / BASE_TEXT).toFixed(2)}rem`;
      return fixed ? size : `minmax(${size}, ${width}fr)`;
    })
    .join(" ");
}

/** Sorts "SH9" before "SH10". Created only once, because `localeCompare` would create a collator for each comparison. */
const { compare } = new Intl.Collator(undefined, { numeric: true });

export function sortRows<R>(rows: readonly R[], columns: readonly Column<R>[], sort: Sort | null): readonly R[] {
  const sortBy = columns.find(({ id }) => id === sort?.column)?.sortBy;
  if (!sort || !sortBy) return rows;
  const direction = sort.descending ? -1 : 1;
  return rows
    .map((row) => ({ row, value: sortBy(row) ?? null }))
    .sort((a, b) => {
      if (a.value === null || b.value === null) return Number(a.value === null) - Number(b.value === null);
      if (typeof a.value === "string" || typeof b.value === "string")
        return direction * compare(String(a.value), String(b.value));
      return direction * (a.value - b.value);
    })
    .map(({ row }) => row);
}
