import { defaultRangeExtractor, observeElementRect, useVirtualizer } from "@tanstack/react-virtual";
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";

/** If a table has no more rows than this, all rows are rendered. */
const FEW = 60;

/**
 * Returns which rows of a table to render (`shown`), and how much space in px to leave for the other rows: `before`
 * above the rendered rows, `after` below them, and `gap` between a rendered row and the one above it. Always renders
 * the rows for which `isKept` returns true.
 */
export function useShownRows<R>(
  rows: readonly R[],
  rowKey: (row: R) => string,
  table: RefObject<HTMLDivElement | null>,
  isKept?: (row: R) => boolean,
) {
  const [rowHeight, setRowHeight] = useState(24);
  /** How many times higher than the header the rows are on average. More than 1 if they have details below them. */
  const [rowScale, setRowScale] = useState(1);
  /** The height in px of the content above the table that scrolls together with it. 0 if the table scrolls itself. */
  const [above, setAbove] = useState(0);
  const many = rows.length > FEW;
  const found = useRef<HTMLElement | null>(null);
  /** Returns the element that scrolls the table. Stores the result, because the search is slow. */
  const scrollerOfTable = () => {
    if (!found.current?.contains(table.current)) found.current = scrollerOf(table.current);
    return found.current;
  };
  /** Returns the mean height of the rendered rows in px. */
  const meanHeight = () => {
    const rendered = [...(table.current?.querySelectorAll("[data-index]") ?? [])];
    const height = rendered.reduce((sum, row) => sum + row.getBoundingClientRect().height, 0);
    return height / rendered.length || rowHeight;
  };
  useLayoutEffect(() => {
    const scroller = many && scrollerOfTable();
    if (!scroller) return;
    const isOwn = scroller === table.current;
    setAbove(isOwn ? 0 : Math.round(topOf(table.current) - topOf(scroller) + scroller.scrollTop));
    // Only at the top, because a new estimate for the rows above would move the rows in view. While the table is
    // hidden, its rows have no height.
    const isAtTop = scroller.scrollTop === 0 && scroller.clientHeight > 0;
    if (isAtTop) setRowScale(Math.round((10 * meanHeight()) / rowHeight) / 10);
  });
  const virtual = useVirtualizer({
    count: many ? rows.length : 0,
    getScrollElement: () => (many ? scrollerOfTable() : null),
    scrollMargin: above,
    // If the estimate were too low, the scroll bar's thumb would slip from the pointer that drags it to the end.
    estimateSize: () => rowHeight * rowScale,
    getItemKey: (index) => rowKey(rows[index] as R),
    overscan: 6,
    // Without a height, no row would be rendered, not even the rows for which `isKept` returns true. So a table has at
    // least 1 px, also before it is measured and while its panel is hidden behind a tab.
    initialRect: { width: 0, height: 1 },
    observeElementRect: (instance, report) =>
      observeElementRect(instance, ({ width, height }) => report({ width, height: Math.max(1, height) })),
    // The table's header is above the rows. In a list of positions, an account's heading covers one more row.
    scrollPaddingStart: rowHeight,
    scrollPaddingEnd: rowHeight,
    rangeExtractor: isKept
      ? (range) => {
          const near = new Set(defaultRangeExtractor(range));
          return rows.flatMap((row, index) => (near.has(index) || isKept(row) ? index : []));
        }
      : defaultRangeExtractor,
  });
  const visible = virtual.getVirtualItems();

  // The height of the rows changes with the text size. The header has the same height, so measure the header.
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
  useEffect(() => virtual.measure({ keepMeasured: true }), [rowScale]);

  return {
    shown: many
      ? visible.map(({ index, start }, at) => ({ index, gap: start - (visible[at - 1]?.end ?? start) }))
      : rows.map((_, index) => ({ index, gap: 0 })),
    before: Math.max(0, (visible[0]?.start ?? 0) - above),
    after: many ? virtual.getTotalSize() + above - (visible.at(-1)?.end ?? 0) : 0,
    rowHeight,
    /** Pass this as `ref` to the row of the table's header. */
    head,
    /** Pass this as `ref` to each row if the rows' heights differ. Undefined if all rows are rendered. */
    measure: many ? virtual.measureElement : undefined,
    rowsInView() {
      const room = (scrollerOfTable()?.clientHeight ?? 0) - rowHeight;
      return Math.floor(room / meanHeight());
    },
    scrollTo(index: number) {
      if (many) return virtual.scrollToIndex(index);
      const row = table.current?.querySelector<HTMLElement>(`[data-index="${index}"]`);
      if (!row) return;
      // A heading that sticks to the top is always in view. So scroll to the place where it is without sticking.
      row.style.position = "static";
      row.scrollIntoView({ block: "nearest" });
      row.style.position = "";
    },
  };
}

const topOf = (element: Element | null) => element?.getBoundingClientRect().top ?? 0;

/** Returns the element that scrolls: the table itself, or an element around it. */
function scrollerOf(table: HTMLElement | null): HTMLElement | null {
  let element = table;
  while (element && getComputedStyle(element).overflowY !== "auto") element = element.parentElement;
  return element;
}
