import { type MouseEvent, type PointerEvent, useMemo } from "react";

export interface Offset {
  x: number;
  y: number;
}

type Box = Pick<HTMLElement, "offsetLeft" | "offsetTop" | "offsetWidth" | "offsetHeight">;
type Rule = (offset: Offset, width: number, height: number, dialog: Box | null) => Offset;

/** Where dialogs were left: id -> pixels away from the middle. */
export interface DialogPlaces {
  read(): unknown;
  write(places: object): void;
}

let places: DialogPlaces = { read: () => null, write: () => {} };

/** Dialogs know no storage: the program says how their places are kept. */
export function keepDialogPlaces(keeper: DialogPlaces): void {
  places = keeper;
}

const EDGE = 8;
const REACHABLE = 80;
const MIDDLE: Offset = { x: 0, y: 0 };

const clamp = (value: number, a: number, b: number) => Math.min(Math.max(value, Math.min(a, b)), Math.max(a, b));

/** Keeps the whole dialog inside the window. */
export const keepDialogInside: Rule = (offset, width, height, dialog) => {
  if (!dialog) return offset;
  const { offsetLeft: left, offsetTop: top } = dialog;
  return {
    x: clamp(offset.x, EDGE - left, width - dialog.offsetWidth - EDGE - left),
    y: clamp(offset.y, EDGE - top, height - dialog.offsetHeight - EDGE - top),
  };
};

/** Lets a dialog hang over the edge, but enough of its title bar stays inside to take hold of it. */
export const keepDialogOnScreen: Rule = (offset, width, height, dialog) => {
  const box = dialog ?? { offsetLeft: width / 2, offsetTop: height / 2, offsetWidth: 0 };
  return {
    x: clamp(offset.x, REACHABLE - box.offsetLeft - box.offsetWidth, width - REACHABLE - box.offsetLeft),
    y: clamp(offset.y, -box.offsetTop, height - REACHABLE - box.offsetTop),
  };
};

/**
 * Dragging a dialog by its title bar. With an id the place is remembered and a double click forgets it; without one the
 * dialog starts in the middle at every opening. The offset is written straight to the element: a drag renders nothing.
 */
export function useDialogPosition(id?: string) {
  return useMemo(() => {
    const keep = id ? keepDialogOnScreen : keepDialogInside;
    let element: HTMLElement | null = null;
    let offset = MIDDLE;
    let drag: { pointer: Offset; offset: Offset } | null = null;

    const place = (next: Offset) => {
      offset = keep(next, window.innerWidth, window.innerHeight, element?.offsetWidth ? element : null);
      if (element) element.style.translate = `${offset.x}px ${offset.y}px`;
    };
    const replace = () => place(offset);

    const end = () => {
      if (drag && id) writePlace(id, offset);
      drag = null;
    };

    return {
      attach(next: HTMLElement | null) {
        element = next;
        // One that Escape closed under the hand would hang on the pointer at its next opening.
        drag = null;
        window.removeEventListener("resize", replace);
        if (!next) return;
        place(id ? placeOf(id) : MIDDLE);
        window.addEventListener("resize", replace);
      },
      titleBar: {
        onPointerDown(event: PointerEvent<HTMLElement>) {
          if (event.button !== 0 || !isOnGrip(event)) return;
          drag = { pointer: { x: event.clientX, y: event.clientY }, offset };
          event.currentTarget.setPointerCapture?.(event.pointerId);
        },
        onPointerMove(event: PointerEvent) {
          if (!drag) return;
          const { pointer, offset: start } = drag;
          place({ x: start.x + event.clientX - pointer.x, y: start.y + event.clientY - pointer.y });
        },
        onPointerUp: end,
        onPointerCancel: end,
        onDoubleClick(event: MouseEvent<HTMLElement>) {
          if (!isOnGrip(event)) return;
          place(MIDDLE);
          if (id) writePlace(id, null);
        },
      },
    };
  }, [id]);
}

/** Not on a control in the title bar, nor in a popover that one of them has opened. */
const isOnGrip = ({ target, currentTarget }: MouseEvent<HTMLElement>) =>
  currentTarget.contains(target as Element) && !(target as Element).closest("button, input, select, a");

function readPlaces(): Record<string, unknown> {
  const stored = places.read();
  return typeof stored === "object" && !Array.isArray(stored) ? { ...stored } : {};
}

function placeOf(id: string): Offset {
  const at = readPlaces()[id] as Partial<Offset> | null | undefined;
  return Number.isFinite(at?.x) && Number.isFinite(at?.y) ? (at as Offset) : MIDDLE;
}

/** Reads the map again first, since another dialog may have been moved meanwhile. */
function writePlace(id: string, offset: Offset | null) {
  const { [id]: _, ...others } = readPlaces();
  places.write(offset ? { ...others, [id]: offset } : others);
}
