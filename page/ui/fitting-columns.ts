import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import { formatProfit } from "./format";
import type { Column } from "./table-columns";

const BASE_TEXT = 13;
const PRESS = 24;
/** The width to keep free for the scroll bar, so that the columns don't change when the scroll bar appears. */
const SCROLL_BAR = 10;

/**
 * Returns the columns that fit into `width` (see `Room`), because a column that is cut off could show a wrong number.
 * `hiddenFirst` contains the ids of the columns that may be left out, the least important first.
 */
export function fittingColumns<R>(
  columns: readonly Column<R>[],
  width: number,
  hiddenFirst: readonly string[],
): readonly Column<R>[] {
  let left = columns;
  for (const id of hiddenFirst) {
    if (left.reduce((sum, column) => sum + (column.width ?? 0), 0) <= width) break;
    left = left.filter((column) => column.id !== id);
  }
  return left;
}

/** The width of a letter in a bold amount of money, in px. Includes a share of the space beside the amount. */
const LETTER = 7.5;

/** Returns how wide a column must be to show all of these profits completely, in px at the normal text size. */
export function profitWidth(profits: readonly (number | null | undefined)[]): number {
  const largest = profits.reduce<number>((most, profit) => Math.max(most, Math.abs(profit ?? 0)), 0);
  return formatProfit(-largest).length * LETTER;
}

/**
 * The space in an element. Both values are in px, divided by the text scale: if the user doubles the text size, `width`
 * is half as large.
 */
export interface Room {
  width: number;
  /**
   * The minimum width of a button, in the same unit as `width`. With small text, this value is larger, because a button
   * never gets narrower than 24 px on the screen.
   */
  press: number;
}

/** Tables show smaller text if their `Room.width` (in px, divided by the text scale) is less than this. */
const ROOMY_WIDTH = 680;

export const isCompactIn = ({ width }: Room): boolean => width < ROOMY_WIDTH;

/** Returns the text size relative to the normal size: 1, or less if there is little space. */
export const textSizeIn = (room: Room): number => (isCompactIn(room) ? 11 / 13 : 1);

/** Measures the space in an element. Rounds the width to steps of 4 px, so that resizing a panel renders less often. */
export function useRoom(): [RefObject<HTMLDivElement | null>, Room] {
  const ref = useRef<HTMLDivElement>(null);
  const [room, setRoom] = useState<Room>({ width: Number.POSITIVE_INFINITY, press: PRESS });
  useLayoutEffect(() => {
    const element = ref.current;
    if (!element) return;
    const measure = () => {
      const width = Math.floor(atNormalText(element.clientWidth - SCROLL_BAR) / 4) * 4;
      const press = Math.max(PRESS, atNormalText(PRESS));
      setRoom((last) => (last.width === width && last.press === press ? last : { width, press }));
    };
    // Measure now, because the observer reports only after the first frame, which would show too many columns.
    if (element.clientWidth > 0) measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return [ref, room];
}

/**
 * Returns a column width at which most symbols with this many letters aren't cut, because a cut symbol could look like
 * another symbol.
 */
export const symbolWidth = (letters: number) => Math.min(130, Math.max(66, 12 + 9 * letters));

/**
 * Measures how wide a column must be for its buttons. Pass the returned `ref` to the element around the buttons in each
 * row. This element must not shrink. The returned width has the same unit as `Room.width`.
 */
export function useButtonsWidth(): [ref: (buttons: HTMLElement) => () => void, width: number] {
  const [width, setWidth] = useState(0);
  const [ref] = useState(() => {
    const shown = new Set<HTMLElement>();
    const observer = new ResizeObserver(() => setWidth(Math.max(0, ...[...shown].map(columnWidth))));
    return (buttons: HTMLElement) => {
      shown.add(buttons);
      // Measure now, because the observer reports only after the first frame.
      const own = columnWidth(buttons);
      setWidth((last) => Math.max(last, own));
      observer.observe(buttons);
      return () => {
        shown.delete(buttons);
        observer.unobserve(buttons);
      };
    };
  });
  return [ref, width];
}

/** Returns the smallest width of a table cell that has room for these buttons. */
function columnWidth(buttons: HTMLElement): number {
  const { paddingLeft, paddingRight } = getComputedStyle(buttons.parentElement ?? buttons);
  const padding = (Number.parseFloat(paddingLeft) || 0) + (Number.parseFloat(paddingRight) || 0);
  return Math.ceil(atNormalText(buttons.getBoundingClientRect().width + padding));
}

/** Converts a length in px to the length that it would have at the normal text size. */
const atNormalText = (px: number): number =>
  (px * BASE_TEXT) / (Number.parseFloat(getComputedStyle(document.documentElement).fontSize) || BASE_TEXT);
