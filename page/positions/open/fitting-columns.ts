import { type RefObject, useEffect, useRef, useState } from "react";
import type { Column } from "../../ui";

/** What can be missed first in a narrow panel comes first. */
const SPARED = ["tp", "sl", "openPrice", "currentPrice", "side", "volume"];

const BASE_TEXT = 13;

/** The columns that a place of this width (in pixels at normal text size) has room for: half a number is a wrong one. */
export function fittingColumns<R>(columns: readonly Column<R>[], width: number): readonly Column<R>[] {
  let left = columns;
  for (const id of SPARED) {
    if (left.reduce((sum, column) => sum + (column.width ?? 0), 0) <= width) break;
    left = left.filter((column) => column.id !== id);
  }
  return left;
}

/** The element's width in pixels at normal text size, in steps, so that dragging an edge renders little. */
export function useScaledWidth(): [RefObject<HTMLDivElement | null>, number] {
  const ref = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(Number.POSITIVE_INFINITY);
  useEffect(() => {
    const element = ref.current;
    if (!element) return;
    const measure = () => {
      const text = Number.parseFloat(getComputedStyle(document.documentElement).fontSize) || BASE_TEXT;
      setWidth(Math.floor((element.clientWidth * BASE_TEXT) / text / 4) * 4);
    };
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return [ref, width];
}
