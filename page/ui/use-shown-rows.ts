import { useVirtualizer } from "@tanstack/react-virtual";
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";

/** Up to this many rows are simply all there. */
const FEW = 60;

/** Which rows of a table exist just now, and the room that the others take before and after them. */
export function useShownRows<R>(
  rows: readonly R[],
  rowKey: (row: R) => string,
  table: RefObject<HTMLDivElement | null>,
) {
  const [rowHeight, setRowHeight] = useState(24);
  /** What else a place holds above the table that scrolls with it. */
  const [above, setAbove] = useState(0);
  const many = rows.length > FEW;
  const found = useRef<HTMLElement | null>(null);
  /** Looked for once: each look has the browser work out the page's styles anew. */
  const scrollerOfTable = () => {
    if (!found.current?.contains(table.current)) found.current = scrollerOf(table.current);
    return found.current;
  };
  useLayoutEffect(() => {
    const scroller = many && scrollerOfTable();
    if (scroller) setAbove(Math.round(topOf(table.current) - topOf(scroller) + scroller.scrollTop));
  });
  const virtual = useVirtualizer({
    count: many ? rows.length : 0,
    getScrollElement: () => (many ? scrollerOfTable() : null),
    scrollMargin: above,
    estimateSize: () => rowHeight,
    getItemKey: (index) => rowKey(rows[index] as R),
    overscan: 6,
    scrollPaddingEnd: rowHeight,
  });
  const visible = virtual.getVirtualItems();

  // Row heights follow the text size, and so does the head.
  const head = useRef<HTMLTableRowElement>(null);
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      const height = entry?.borderBoxSize[0]?.blockSize;
      if (height) setRowHeight(height);
    });
    if (head.current) observer.observe(head.current);
    return () => observer.disconnect();
  }, []);
  useEffect(() => virtual.measure(), [rowHeight]);

  return {
    first: many ? (visible[0]?.index ?? 0) : 0,
    count: many ? visible.length : rows.length,
    before: Math.max(0, (visible[0]?.start ?? 0) - above),
    after: many ? virtual.getTotalSize() + above - (visible.at(-1)?.end ?? 0) : 0,
    rowHeight,
    /** Goes to the table's head. */
    head,
    /** For rows that differ in height; none while all of them exist. */
    measure: many ? virtual.measureElement : undefined,
    rowsInView: () => Math.floor((scrollerOfTable()?.clientHeight ?? 0) / rowHeight),
    scrollTo(index: number) {
      if (many) virtual.scrollToIndex(index);
      else table.current?.querySelector(`[data-index="${index}"]`)?.scrollIntoView({ block: "nearest" });
    },
  };
}

const topOf = (element: Element | null) => element?.getBoundingClientRect().top ?? 0;

/** The table itself, or the place in whose flow it stands. */
function scrollerOf(table: HTMLElement | null): HTMLElement | null {
  let element = table;
  while (element && getComputedStyle(element).overflowY !== "auto") element = element.parentElement;
  return element;
}
