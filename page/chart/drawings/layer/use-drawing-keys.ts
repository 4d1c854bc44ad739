import { useEffect } from "react";
import { ChartToolsStore } from "../../../state/workspace/chart-tools-store";
import { DrawingsStore } from "../drawings-store";
import { isKeyOfOthers } from "../key-of-others";
import { installDrawingUndoHotkeys } from "../undo-hotkeys";
import { dropHalfMade } from "./drawing-maker";
import type { SheetRef } from "./use-drawing-sheet";

/**
 * Handles Escape and Delete for the drawings, unless a text field, a dialog or a menu has the focus. Every chart
 * listens, but each key is handled by only one chart.
 */
export function useDrawingKeys(sheetRef: SheetRef): void {
  useEffect(() => {
    installDrawingUndoHotkeys();
    const onKey = (event: KeyboardEvent) => {
      if (event.defaultPrevented || isKeyOfOthers(event.target)) return;
      const { selectedId } = DrawingsStore.getState();
      const selected = selectedId && sheetRef.current?.has(selectedId) ? selectedId : null;
      if (PRESSED[event.key]?.(selected)) event.preventDefault();
    };
    window.addEventListener("keydown", onKey);
    return () => window.removeEventListener("keydown", onKey);
  }, [sheetRef]);
}

/** What each key does. The functions return true if there was something to do. */
const PRESSED: Readonly<Record<string, (selected: string | null) => boolean>> = {
  Escape: (selected) => dropHalfMade() || switchOffTool() || deselect(selected),
  Delete: remove,
  Backspace: remove,
};

function switchOffTool(): boolean {
  const { drawingTool, setDrawingTool } = ChartToolsStore.getState();
  setDrawingTool("none");
  return drawingTool !== "none";
}

function deselect(selected: string | null): boolean {
  if (selected) DrawingsStore.getState().selectDrawing(null);
  return selected !== null;
}

function remove(selected: string | null): boolean {
  if (selected) DrawingsStore.getState().removeDrawing(selected);
  return selected !== null;
}
