import { type PointerEvent, type RefObject, useLayoutEffect, useMemo, useRef } from "react";
import { within } from "./toolbar-place";

const GAP = 6;

/**
 * Places a panel below an element of the chart. The user can drag the panel by its header, but not out of the chart.
 */
export function usePanelPlace(below: RefObject<HTMLElement | null>) {
  const panel = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const [element, anchor] = [panel.current, below.current];
    if (!element || !anchor) return;
    place(element, anchor.offsetLeft, anchor.offsetTop + anchor.offsetHeight + GAP);
    // Move the panel when the chart gets smaller, so that no part of the panel is cut off.
    const observer = new ResizeObserver(() => place(element, element.offsetLeft, element.offsetTop));
    observer.observe(element.offsetParent ?? element);
    return () => observer.disconnect();
  }, [below]);

  const head = useMemo(() => {
    let held: { x: number; y: number } | null = null;
    const end = () => {
      held = null;
    };
    return {
      onPointerDown(event: PointerEvent<HTMLElement>) {
        const element = panel.current;
        if (event.button !== 0 || !element || (event.target as Element).closest("button")) return;
        held = { x: event.clientX - element.offsetLeft, y: event.clientY - element.offsetTop };
        event.currentTarget.setPointerCapture?.(event.pointerId);
      },
      onPointerMove(event: PointerEvent) {
        if (held && panel.current) place(panel.current, event.clientX - held.x, event.clientY - held.y);
      },
      onPointerUp: end,
      onPointerCancel: end,
    };
  }, []);
  return { panel, head };
}

function place(element: HTMLElement, left: number, top: number): void {
  const area = element.offsetParent;
  if (!area) return;
  element.style.left = `${within(left, area.clientWidth - element.offsetWidth)}px`;
  element.style.top = `${within(top, area.clientHeight - element.offsetHeight)}px`;
}
