import type { Drawing } from "./drawing";
import { DrawingsStore } from "./drawings-store";
import { isKeyOfOthers } from "./key-of-others";
import { dropHalfMade } from "./layer/drawing-maker";

let installed = false;

/** What each open chart shows. */
export const shownOnCharts = new Set<(drawing: Drawing) => boolean>();

/** Nobody would notice what a step changes on no screen, and the next drawing would make it final. */
function isSeen(now: readonly Drawing[], then: readonly Drawing[] = []): boolean {
  const changed = [
    ...now.filter((drawing) => !then.includes(drawing)),
    ...then.filter((drawing) => !now.includes(drawing)),
  ];
  return changed.length === 0 || changed.some((drawing) => [...shownOnCharts].some((isShown) => isShown(drawing)));
}

export const isUndoKey = ({ ctrlKey, metaKey, altKey, shiftKey, key }: KeyboardEvent): boolean =>
  (ctrlKey || metaKey) && !altKey && !shiftKey && key.toLowerCase() === "z";

/** Undo and redo of drawings by keyboard, whichever panel has the focus. Every later call does nothing. */
export function installDrawingUndoHotkeys(): void {
  if (installed) return;
  installed = true;
  window.addEventListener("keydown", (event) => {
    if (!(event.ctrlKey || event.metaKey) || event.altKey || isKeyOfOthers(event.target)) return;
    const key = event.key.toLowerCase();
    const { drawings, vergangenheit, zukunft, rueckgaengig, wiederholen } = DrawingsStore.getState();
    // The last step of a drawing that is being made is its first point.
    if (isUndoKey(event)) {
      if (!dropHalfMade() && isSeen(drawings, vergangenheit.at(-1))) rueckgaengig();
    } else if (key === "z" || key === "y") {
      if (isSeen(drawings, zukunft.at(-1))) wiederholen();
    } else return;
    event.preventDefault();
  });
}
