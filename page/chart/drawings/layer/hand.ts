import type { Pixel } from "../place-drawing";

/** The position of the pointer, and the keys that are held. */
export interface Hand {
  /** The position in the chart's pane, in px. */
  at: Pixel;
  /** The id of the pointer. It prevents a second finger from taking over or ending what the first finger does. */
  id: number;
  shift: boolean;
  /** True while Ctrl or Cmd is held. */
  modifier: boolean;
}

type Keys = Pick<KeyboardEvent, "shiftKey" | "ctrlKey" | "metaKey">;
type Pointer = Keys & Pick<PointerEvent, "clientX" | "clientY" | "pointerId">;

export function handOf(event: Pointer, chart: Element): Hand {
  const { left, top } = chart.getBoundingClientRect();
  return withKeys({ at: { x: event.clientX - left, y: event.clientY - top }, id: event.pointerId }, event);
}

export const withKeys = ({ at, id }: Pick<Hand, "at" | "id">, { shiftKey, ctrlKey, metaKey }: Keys): Hand => ({
  at,
  id,
  shift: shiftKey,
  modifier: ctrlKey || metaKey,
});

/** Calls `listener` when Shift, Ctrl or Cmd is pressed or released, because these keys change what the pointer does. */
export function onKeysHeld(listener: (event: KeyboardEvent) => void, signal: AbortSignal): void {
  const onKey = (event: KeyboardEvent) => {
    if (!event.repeat && ["Shift", "Control", "Meta"].includes(event.key)) listener(event);
  };
  window.addEventListener("keydown", onKey, { signal });
  window.addEventListener("keyup", onKey, { signal });
}
