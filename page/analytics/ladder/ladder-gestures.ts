import type { Ladder } from "./ladder";

/**
 * The width of the zone at the left and right edge in which the wheel scrolls, as a share of the ladder's width.
 * Between the two zones, the wheel changes the price step.
 */
const DOM_EDGE_SCROLL_ZONE = 0.16;
const SCROLLED_ROWS = 3;
/** Touchpads send many small wheel events, so they are summed up to this distance before they count. */
const TURN_PX = 50;
const LEAST_DRAG_PX = 3;

type Moved = Pick<Ladder, "offset" | "rowHeight" | "scrollTo" | "changeAggregation" | "changeRowSize">;

/** Attaches the ladder's gestures for the wheel and for dragging. Returns a function that removes them. */
export function attachLadderGestures(element: HTMLElement, ladder: Moved): () => void {
  let turned = 0;
  const turn = (event: WheelEvent) => {
    event.preventDefault();
    turned = Math.sign(turned) === Math.sign(event.deltaY) ? turned + event.deltaY : event.deltaY;
    if (event.deltaMode === WheelEvent.DOM_DELTA_PIXEL && Math.abs(turned) < TURN_PX) return;
    const down = Math.sign(turned);
    turned = 0;
    const place = element.clientWidth > 0 ? event.offsetX / element.clientWidth : 0.5;
    if (event.ctrlKey) ladder.changeRowSize(-down);
    else if (Math.min(place, 1 - place) <= DOM_EDGE_SCROLL_ZONE) ladder.scrollTo(ladder.offset - SCROLLED_ROWS * down);
    else ladder.changeAggregation(down);
  };

  let drag: { y: number; offset: number } | null = null;
  const press = ({ button, clientY, pointerId }: PointerEvent) => {
    if (button !== 0) return;
    drag = { y: clientY, offset: ladder.offset };
    element.setPointerCapture(pointerId);
  };
  const move = ({ clientY }: PointerEvent) => {
    if (drag && Math.abs(clientY - drag.y) >= LEAST_DRAG_PX)
      ladder.scrollTo(drag.offset + (clientY - drag.y) / ladder.rowHeight);
  };
  const release = () => {
    drag = null;
  };

  const attached = new AbortController();
  const { signal } = attached;
  element.addEventListener("wheel", turn, { passive: false, signal });
  element.addEventListener("pointerdown", press, { signal });
  element.addEventListener("pointermove", move, { signal });
  element.addEventListener("pointerup", release, { signal });
  element.addEventListener("pointercancel", release, { signal });
  return () => attached.abort();
}
