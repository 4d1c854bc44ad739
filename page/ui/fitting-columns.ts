import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import type { Column } from "./table-columns";

const BASE_TEXT = 13;
const PRESS = 24;
/** It comes and goes with the rows; the columns stay. */
const SCROLL_BAR = 10;

/**
 * The columns that a place of this width (in pixels at normal text size) has room for: half a number is a wrong one.
 * `spared`: what can be missed first comes first.
 */
export function fittingColumns<R>(
  columns: readonly Column<R>[],
  width: number,
  spared: readonly string[],
): readonly Column<R>[] {
  let left = columns;
  for (const id of spared) {
    if (left.reduce((sum, column) => sum + (column.width ?? 0), 0) <= width) break;
    left = left.filter((column) => column.id !== id);
  }
  return left;
}

/** All in pixels at normal text size. */
export interface Room {
  width: number;
  /** The least width of a button, which doesn't shrink with the text. */
  press: number;
}

/** From here on figures have the normal size, and buttons their words. */
const ROOMY_WIDTH = 680;

export const isCompactIn = ({ width }: Room): boolean => width < ROOMY_WIDTH;

/** What a text's width is multiplied with. */
export const textSizeIn = (room: Room): number => (isCompactIn(room) ? 11 / 13 : 1);

/** The room in an element, in steps, so that dragging an edge renders little. */
export function useRoom(): [RefObject<HTMLDivElement | null>, Room] {
  const ref = useRef<HTMLDivElement>(null);
  const [room, setRoom] = useState<Room>({ width: Number.POSITIVE_INFINITY, press: PRESS });
  useLayoutEffect(() => {
    const element = ref.current;
    if (!element) return;
    const measure = () => {
      const text = Number.parseFloat(getComputedStyle(document.documentElement).fontSize) || BASE_TEXT;
      const width = Math.floor(((element.clientWidth - SCROLL_BAR) * BASE_TEXT) / text / 4) * 4;
      const press = Math.max(PRESS, (PRESS * BASE_TEXT) / text);
      setRoom((last) => (last.width === width && last.press === press ? last : { width, press }));
    };
    // The observer tells it only after a first picture with all columns, wider than the panel.
    if (element.clientWidth > 0) measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return [ref, room];
}
