import type { Drawing } from "./drawing";
import { DrawingsStore } from "./drawings-store";
import { isKeyOfOthers } from "./key-of-others";
import { dropHalfMade } from "./layer/drawing-maker";

let installed = false;

/** For each open chart, a function that returns true if the user can see the drawing there. */
export const shownOnCharts = new Set<(drawing: Drawing) => boolean>();

/**
 * Returns true if the user can see the effect of an undo or redo. An unseen undo would go unnoticed, and couldn't be
 * redone after the next drawing.
 */
function isSeen(now: readonly Drawing[], then: readonly Drawing[] = []): boolean {
  const changed = [
    ...now.filter((drawing) => !then.includes(drawing)),
    ...then.filter((drawing) => !now.includes(drawing)),
  ];
  return changed.length === 0 || changed.some((drawing) => [...shownOnCharts].some((isShown) => isShown(drawing)));
}

export const isUndoKey = ({ ctrlKey, metaKey, altKey, shiftKey, key }: KeyboardEvent): boolean =>
  (ctrlKey || metaKey) && !altKey && !shiftKey && key.toLowerCase() === "z";

/** Enables undo and redo of drawings by keyboard, whichever panel has the focus. Only the first call has an effect. */
export function installDrawingUndoHotkeys(): void {
  if (installed) return;
  installed = true;
  window.addEventListener("keydown", (event) => {
    if (!(event.ctrlKey || event.metaKey) || event.altKey || isKeyOfOthers(event.target)) return;
    const key = event.key.toLowerCase();
    const { drawings, vergangenheit, zukunft, rueckgaengig, wiederholen } = DrawingsStore.getState();
    // If the first point of a new drawing is set, undo removes this point instead of the last drawing.
    if (isUndoKey(event)) {
      if (!dropHalfMade() && isSeen(drawings, vergangenheit.at(-1))) rueckgaengig();
    } else if (key === "z" || key === "y") {
      if (isSeen(drawings, zukunft.at(-1))) wiederholen();
    } else return;
    event.preventDefault();
  });
}
