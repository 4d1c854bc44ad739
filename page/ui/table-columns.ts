import type { ReactNode } from "react";

export interface Column<R> {
  id: string;
  header: ReactNode;
  cell: (row: R) => ReactNode;
  /** "right" for numbers. */
  align?: "left" | "right" | "center";
  /** Pixels at normal text size; grows with the text and takes its share of spare room. */
  width?: number;
  /** Keeps the column at its width, for buttons and marks. */
  fixed?: boolean;
  /** Makes the column sortable; rows without a value stay at the end. */
  sortBy?: (row: R) => number | string | null | undefined;
  title?: string;
}

export interface Sort {
  column: string;
  descending: boolean;
}

/** What a click on a column's head makes of the sorting: a third click gives the given order back. */
export function nextSort<R>(sort: Sort | null, { id, align }: Column<R>): Sort | null {
  // Numbers are mostly wanted with the largest on top.
  const downFirst = align === "right";
  if (sort?.column !== id) return { column: id, descending: downFirst };
  return sort.descending === downFirst ? { column: id, descending: !downFirst } : null;
}

const BASE_TEXT = 13;

/** The grid's tracks; `widths` holds the columns that were dragged to a width in pixels. */
export function template<R>(columns: readonly Column<R>[], widths: Record<string, number>): string {
  return columns
    .map(({ id, width = 80, fixed }) => {
      if (widths[id]) return `${widths[id]}px`;
      const size = `${(width / BASE_TEXT).toFixed(2)}rem`;
      return fixed ? size : `minmax(${size}, ${width}fr)`;
    })
    .join(" ");
}

export function sortRows<R>(rows: readonly R[], columns: readonly Column<R>[], sort: Sort | null): readonly R[] {
  const sortBy = columns.find(({ id }) => id === sort?.column)?.sortBy;
  if (!sort || !sortBy) return rows;
  const direction = sort.descending ? -1 : 1;
  return rows
    .map((row) => ({ row, value: sortBy(row) ?? null }))
    .sort((a, b) => {
      if (a.value === null || b.value === null) return Number(a.value === null) - Number(b.value === null);
      if (typeof a.value === "string" || typeof b.value === "string")
        return direction * String(a.value).localeCompare(String(b.value), undefined, { numeric: true });
      return direction * (a.value - b.value);
    })
    .map(({ row }) => row);
}
