import { type PointerEvent, useMemo } from "react";
import { FavoritesStore } from "../state/workspace/favorites-store";

/** If the pointer moves less than this, the press counts as a click. */
const DRAG_PX = 5;
const SCROLL_PX = 12;

interface Drag {
  symbol: string;
  startY: number;
  /**
   * The row under the pointer. If the user releases the mouse button now, the symbol is placed directly before this
   * row, or after this row if the pointer is in the row's lower half.
   */
  over: HTMLElement | null;
}

export const rowOf = (target: EventTarget | null): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>("tr[data-index]") : null;

export const symbolOf = (row: Element | null | undefined): string | null =>
  row?.querySelector("[data-symbol]")?.getAttribute("data-symbol") ?? null;

/**
 * Lets the user drag a favourite to another place in the list. Marks rows with attributes, so nothing renders until the
 * drop.
 */
export function useRowDrag(canMove: (symbol: string) => boolean) {
  return useMemo(() => {
    let drag: Drag | null = null;
    const leave = () => {
      drag?.over?.removeAttribute("data-drop");
      if (drag) drag.over = null;
    };
    const end = ({ currentTarget }: PointerEvent<HTMLElement>) => {
      leave();
      drag = null;
      currentTarget.removeAttribute("data-dragging");
    };
    return {
      onPointerDown(event: PointerEvent<HTMLElement>) {
        const symbol = symbolOf(rowOf(event.target));
        const isOnButton = (event.target as Element).closest("button") !== null;
        drag =
          event.button === 0 && !isOnButton && symbol && canMove(symbol)
            ? { symbol, startY: event.clientY, over: null }
            : null;
      },
      onPointerMove(event: PointerEvent<HTMLElement>) {
        const { currentTarget: place, clientX, clientY, pointerId } = event;
        if (!drag || (!place.hasAttribute("data-dragging") && Math.abs(clientY - drag.startY) < DRAG_PX)) return;
        if (!place.hasAttribute("data-dragging")) {
          place.setAttribute("data-dragging", "");
          // Capture the pointer, so that the click after the drop doesn't select a row.
          place.setPointerCapture(pointerId);
        }
        scrollAtEdge(place, clientY);
        leave();
        const row = rowOf(document.elementFromPoint(clientX, clientY));
        const symbol = symbolOf(row);
        if (!row || !place.contains(row) || !symbol || !canMove(symbol)) return;
        const { top, height } = row.getBoundingClientRect();
        row.setAttribute("data-drop", clientY < top + height / 2 ? "before" : "after");
        drag.over = row;
      },
      onPointerUp(event: PointerEvent<HTMLElement>) {
        const over = drag?.over;
        const before = over?.getAttribute("data-drop") === "after" ? over.nextElementSibling : over;
        const target = symbolOf(before);
        if (drag && over) FavoritesStore.getState().move(drag.symbol, target && canMove(target) ? target : null);
        end(event);
      },
      onPointerCancel: end,
    };
  }, [canMove]);
}

function scrollAtEdge(place: HTMLElement, y: number): void {
  const { top, bottom } = place.getBoundingClientRect();
  const by = y > bottom - 2 * SCROLL_PX ? SCROLL_PX : y < top + 3 * SCROLL_PX ? -SCROLL_PX : 0;
  if (by !== 0) place.firstElementChild?.scrollBy(0, by);
}
