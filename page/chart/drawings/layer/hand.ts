import type { Pixel } from "../place-drawing";

/** Where the pointer is and which keys are held with it. */
export interface Hand {
  /** In the chart's pane. */
  at: Pixel;
  /** Of the pointer, so that a second finger neither takes over nor ends what the first one does. */
  id: number;
  shift: boolean;
  /** Ctrl or Cmd. */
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

/** Hears when a key was pressed or let go that changes what the pointer does, until the signal ends it. */
export function onKeysHeld(listener: (event: KeyboardEvent) => void, signal: AbortSignal): void {
  const onKey = (event: KeyboardEvent) => {
    if (!event.repeat && ["Shift", "Control", "Meta"].includes(event.key)) listener(event);
  };
  window.addEventListener("keydown", onKey, { signal });
  window.addEventListener("keyup", onKey, { signal });
}

/** A press on the chart ends typing elsewhere: the next Delete is meant for the drawing. */
export function endTyping(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}
