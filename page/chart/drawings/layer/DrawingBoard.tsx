import { type PointerEvent, useEffect, useLayoutEffect, useMemo, useRef } from "react";
import { ChartToolsStore, type DrawingTool } from "../../../state/workspace/chart-tools-store";
import type { ChartOverlayProps } from "../../contract";
import { endTyping } from "../../kit";
import type { Pixel } from "../place-drawing";
import styles from "./DrawingLayer.module.css";
import { DrawingMaker } from "./drawing-maker";
import { handOf, onKeysHeld } from "./hand";
import type { SheetRef } from "./use-drawing-sheet";

interface Props {
  chart: ChartOverlayProps;
  sheetRef: SheetRef;
  tool: DrawingTool;
}

/**
 * A transparent layer over the chart while a drawing tool is active. Handles all presses on the chart, and marks where
 * a click would set a point of the new drawing.
 */
export function DrawingBoard({ chart, sheetRef, tool }: Props) {
  const { panelId, symbol, chartVersion, onFrame } = chart;
  const board = useRef<HTMLDivElement>(null);
  const mark = useRef<HTMLDivElement>(null);
  const maker = useMemo(
    () =>
      new DrawingMaker({
        panelId,
        symbol,
        sheet: () => sheetRef.current,
        mark: (...at) => showMark(mark.current, ...at),
        making: (isHalfMade) => board.current?.toggleAttribute("data-half-made", isHalfMade),
      }),
    [panelId, symbol, sheetRef],
  );

  // Drop the unfinished drawing when the tool or the chart changes.
  useEffect(() => () => maker.cancel(), [maker, tool, chartVersion]);
  useEffect(() => {
    const life = new AbortController();
    onKeysHeld((event) => maker.keysChanged(event), life.signal);
    return () => life.abort();
  }, [maker]);
  useLayoutEffect(
    () =>
      onFrame(() => {
        const [element, context] = [board.current, sheetRef.current?.context];
        if (!element || !context) return;
        element.style.width = `${context.width()}px`;
        element.style.height = `${context.height()}px`;
      }),
    [onFrame, sheetRef],
  );

  const hand = (event: PointerEvent<HTMLElement>) => handOf(event, event.currentTarget);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: drawing takes a pointer
    <div
      ref={board}
      className={styles.board}
      data-drawing-tool={tool}
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        // Also prevent the mouse events that follow the pointer events. They would reach the chart if the drawing is
        // complete and its tool is switched off by then.
        event.preventDefault();
        endTyping();
        event.currentTarget.setPointerCapture?.(event.pointerId);
        maker.press(hand(event));
      }}
      onPointerMove={(event) => maker.move(hand(event))}
      onPointerUp={(event) => maker.release(hand(event))}
      onPointerCancel={() => maker.cancel()}
      onPointerLeave={() => maker.leave()}
      onContextMenu={(event) => {
        event.preventDefault();
        event.stopPropagation();
        ChartToolsStore.getState().setDrawingTool("none");
      }}
    >
      <div ref={mark} className={styles.mark} hidden />
    </div>
  );
}

/**
 * Shows or hides the mark at the place where a click would set a point. Changes the element directly, because rendering
 * would be too slow to follow the pointer.
 */
function showMark(mark: HTMLElement | null, place: Pixel | null, isCaught: boolean): void {
  if (!mark) return;
  mark.hidden = !place;
  mark.toggleAttribute("data-caught", isCaught);
  if (place) mark.style.translate = `${place.x}px ${place.y}px`;
}
