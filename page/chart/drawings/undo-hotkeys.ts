import { DrawingsStore } from "./drawings-store";
import { isKeyOfOthers } from "./key-of-others";

let installed = false;

/** Undo and redo of drawings by keyboard, whichever panel has the focus. Every later call does nothing. */
export function installDrawingUndoHotkeys(): void {
  if (installed) return;
  installed = true;
  window.addEventListener("keydown", (event) => {
    if (!(event.ctrlKey || event.metaKey) || event.altKey || isKeyOfOthers(event.target)) return;
    const key = event.key.toLowerCase();
    const { rueckgaengig, wiederholen } = DrawingsStore.getState();
    if (key === "z" && !event.shiftKey) rueckgaengig();
    else if (key === "z" || key === "y") wiederholen();
    else return;
    event.preventDefault();
  });
}
