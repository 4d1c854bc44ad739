import { DrawingsStore } from "./drawings-store";
import { isKeyOfOthers } from "./key-of-others";
import { dropHalfMade } from "./layer/drawing-maker";

let installed = false;

export const isUndoKey = ({ ctrlKey, metaKey, altKey, shiftKey, key }: KeyboardEvent): boolean =>
  (ctrlKey || metaKey) && !altKey && !shiftKey && key.toLowerCase() === "z";

/** Undo and redo of drawings by keyboard, whichever panel has the focus. Every later call does nothing. */
export function installDrawingUndoHotkeys(): void {
  if (installed) return;
  installed = true;
  window.addEventListener("keydown", (event) => {
    if (!(event.ctrlKey || event.metaKey) || event.altKey || isKeyOfOthers(event.target)) return;
    const key = event.key.toLowerCase();
    const { rueckgaengig, wiederholen } = DrawingsStore.getState();
    // The last step of a drawing that is being made is its first point.
    if (isUndoKey(event)) {
      if (!dropHalfMade()) rueckgaengig();
    } else if (key === "z" || key === "y") wiederholen();
    else return;
    event.preventDefault();
  });
}
