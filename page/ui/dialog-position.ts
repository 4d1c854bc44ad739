import { type MouseEvent, type PointerEvent, useMemo } from "react";

export interface Offset {
  x: number;
  y: number;
}

type Box = Pick<HTMLElement, "offsetLeft" | "offsetTop" | "offsetWidth" | "offsetHeight">;
type Rule = (offset: Offset, width: number, height: number, dialog: Box | null) => Offset;

/** Stores the positions of dialogs. `places` maps a dialog's id to its offset from the middle of the window, in px. */
export interface DialogPlaces {
  read(): unknown;
  write(places: object): void;
}

let places: DialogPlaces = { read: () => null, write: () => {} };

/** Call at the start of the page. `keeper` stores the positions, because `page/ui` can't use the page's storage. */
export function keepDialogPlaces(keeper: DialogPlaces): void {
  places = keeper;
}

const EDGE = 8;
const REACHABLE = 80;
const MIDDLE: Offset = { x: 0, y: 0 };

const clamp = (value: number, a: number, b: number) => Math.min(Math.max(value, Math.min(a, b)), Math.max(a, b));

/** Returns the offset, corrected so that the whole dialog is inside the window. */
export const keepDialogInside: Rule = (offset, width, height, dialog) => {
  if (!dialog) return offset;
  const { offsetLeft: left, offsetTop: top } = dialog;
  return {
    x: clamp(offset.x, EDGE - left, width - dialog.offsetWidth - EDGE - left),
    y: clamp(offset.y, EDGE - top, height - dialog.offsetHeight - EDGE - top),
  };
};

/**
 * Returns the offset, corrected so that the user can still reach the title bar to drag the dialog. The rest of the
 * dialog may be outside the window.
 */
export const keepDialogOnScreen: Rule = (offset, width, height, dialog) => {
  const box = dialog ?? { offsetLeft: width / 2, offsetTop: height / 2, offsetWidth: 0 };
  return {
    x: clamp(offset.x, REACHABLE - box.offsetLeft - box.offsetWidth, width - REACHABLE - box.offsetLeft),
    y: clamp(offset.y, -box.offsetTop, height - REACHABLE - box.offsetTop),
  };
};

/**
 * Lets the user drag a dialog by its title bar. A double click moves the dialog back to the middle. With an `id`, the
 * position is stored; without an `id`, the dialog always opens in the middle. The position is written directly to the
 * element, so that React renders nothing during a drag.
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
        // End a drag that Escape has interrupted, or the dialog would follow the pointer when it opens again.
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

/**
 * Returns true if the event is on the title bar itself, and not on a control in the title bar, or in a popover that
 * such a control has opened.
 */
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

/** Stores a dialog's position, or deletes it if `offset` is null. Keeps the positions of the other dialogs. */
function writePlace(id: string, offset: Offset | null) {
  const { [id]: _, ...others } = readPlaces();
  places.write(offset ? { ...others, [id]: offset } : others);
}
