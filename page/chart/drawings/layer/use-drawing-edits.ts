import { useEffect } from "react";
import { ChartToolsStore } from "../../../state/workspace/chart-tools-store";
import type { ChartOverlayProps } from "../../contract";
import { type ChartApi, endTyping, holdScroll, onLetGo } from "../../kit";
import { DrawingsStore } from "../drawings-store";
import { isUndoKey } from "../undo-hotkeys";
import { DrawingDrag } from "./drawing-drag";
import type { Found } from "./drawing-sheet";
import { type Hand, handOf, onKeysHeld, withKeys } from "./hand";
import type { SheetRef } from "./use-drawing-sheet";

/** Lets the user select, move, reshape and copy drawings with the pointer, while no drawing tool is active. */
export function useDrawingEdits(chart: ChartOverlayProps, sheetRef: SheetRef): void {
  const { containerRef, chartRef, panelId, chartVersion } = chart;
  // Run this again for each new chart. The cleanup ends a drag on the old chart.
  useEffect(() => {
    const element = containerRef.current;
    if (!element || chartVersion === 0) return;
    const life = new AbortController();
    const { signal } = life;
    let last: Hand | null = null;
    let endDrag: (() => void) | null = null;

    const point = (hand: Hand | null) => {
      last = hand;
      const found = (hand && sheetRef.current?.find(hand.at)) || null;
      sheetRef.current?.hover(found?.drawing.id ?? null);
      element.style.cursor = (found && hand ? cursorOver(found, hand) : null) ?? "";
    };

    const press = (event: PointerEvent) => {
      const [sheet, kit] = [sheetRef.current, chartRef.current];
      if (event.button !== 0 || endDrag || hasTool() || !sheet || !kit) return;
      const hand = handOf(event, element);
      if (!sheet.isInPane(hand.at)) return;
      const found = sheet.find(hand.at);
      const { selectDrawing, selectedId } = DrawingsStore.getState();
      if (!found) {
        if (selectedId && sheet.has(selectedId)) selectDrawing(null);
        return;
      }
      selectDrawing(found.drawing.id);
      endTyping();
      const { griff } = found.hit;
      const copies = hand.modifier && !griff;
      const isHeld = !copies && isLocked(found);
      const drag = isHeld
        ? null
        : new DrawingDrag({
            sheet,
            drawing: found.drawing,
            grip: griff ?? null,
            hand,
            copyTo: copies ? panelId : null,
          });
      endDrag = followHand(element, kit, hand, drag, () => {
        endDrag = null;
      });
    };

    // Listen in the capture phase, so that a press on a drawing can be stopped before the chart library begins to
    // scroll.
    element.addEventListener("pointerdown", press, { signal, capture: true });
    element.addEventListener(
      "pointermove",
      (event) => {
        // Keep the cursor during a drag, whatever is under the pointer.
        if (!endDrag) point(event.buttons || hasTool() ? null : handOf(event, element));
      },
      { signal, passive: true },
    );
    element.addEventListener("pointerleave", () => endDrag || point(null), { signal });
    onKeysHeld((event) => !endDrag && last && point(withKeys(last, event)), signal);
    return () => {
      life.abort();
      endDrag?.();
      point(null);
    };
  }, [containerRef, chartRef, sheetRef, panelId, chartVersion]);
}

/**
 * Moves the drawing with the pointer until the button is released. Meanwhile, the chart can't scroll. `drag` is null if
 * the drawing is locked.
 */
function followHand(element: Element, chart: ChartApi, start: Hand, drag: DrawingDrag | null, ended: () => void) {
  const free = holdScroll(chart);
  const held = new AbortController();
  let hand = start;
  const end = () => {
    held.abort();
    free();
    ended();
  };
  const onMove = (event: PointerEvent) => {
    if (event.pointerId !== start.id) return;
    hand = handOf(event, element);
    drag?.move(hand);
  };
  const onKey = (event: KeyboardEvent) => {
    // Escape and undo cancel the drag. No earlier step is undone.
    if (event.key !== "Escape" && !isUndoKey(event)) return;
    event.preventDefault();
    event.stopPropagation();
    drag?.giveBack();
    end();
  };
  onLetGo({ pointerId: start.id }, held.signal, end);
  window.addEventListener("pointermove", onMove, { signal: held.signal });
  window.addEventListener("keydown", onKey, { signal: held.signal, capture: true });
  onKeysHeld((event) => {
    hand = withKeys(hand, event);
    drag?.move(hand);
  }, held.signal);
  return end;
}

const hasTool = () => ChartToolsStore.getState().drawingTool !== "none";
const isLocked = ({ drawing }: Found) => drawing.locked === true || DrawingsStore.getState().allLocked;

/** Returns the cursor that shows what a press would do. */
function cursorOver(found: Found, { modifier }: Hand): string {
  if (modifier && found.hit.what === "body") return "copy";
  return isLocked(found) ? "pointer" : found.hit.cursor;
}
