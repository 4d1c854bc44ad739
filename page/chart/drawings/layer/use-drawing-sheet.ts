import { type RefObject, useEffect, useRef } from "react";
import { SymbolGroupStore } from "../../../state/workspace/symbol-groups-store";
import { aheadOfNames } from "../../bar-time";
import type { ChartOverlayProps } from "../../contract";
import { quietly } from "../../kit";
import { useBarsAhead } from "../../use-bars-ahead";
import { drawingVisibleInPanel } from "../drawing";
import { DrawingsStore } from "../drawings-store";
import { DrawingSheet } from "./drawing-sheet";

export type SheetRef = RefObject<DrawingSheet | null>;

/**
 * Keeps the panel's drawings on its chart. What changes in the store is painted without a render, since a drag changes it
 * at every move.
 */
export function useDrawingSheet(chart: ChartOverlayProps, isClockComing: boolean): SheetRef {
  const { chartRef, seriesRef, barsRef, panelId, symbol, chartVersion } = chart;
  const sheetRef = useRef<DrawingSheet | null>(null);
  const barsAhead = useBarsAhead(chart);
  // Another version is another chart, and by another clock every time has another place.
  useEffect(() => {
    const [kit, series] = [chartRef.current, seriesRef.current];
    if (!kit || !series) return;
    // Of this chart, which may stay in view for a while when another timeframe was chosen.
    const ahead = aheadOfNames(barsAhead, chart.timeframe);
    const sheet = new DrawingSheet(
      {
        chart: kit,
        series,
        width: () => quietly(() => kit.timeScale().width()) ?? 0,
        height: () => quietly(() => kit.paneSize().height) ?? 0,
        ahead: () => ahead,
      },
      () => barsRef.current,
    );
    sheetRef.current = sheet;

    const show = () => {
      const { drawings, selectedId } = DrawingsStore.getState();
      const { panelGroups } = SymbolGroupStore.getState();
      const visible = drawings.filter(
        (drawing) =>
          drawingVisibleInPanel(drawing, panelId, symbol, panelGroups) &&
          (!isClockComing || drawing.type === "horizontal"),
      );
      sheet.show(visible, selectedId);
    };
    show();
    const ends = [
      DrawingsStore.subscribe(({ drawings, selectedId }, before) => {
        if (drawings !== before.drawings || selectedId !== before.selectedId) show();
      }),
      SymbolGroupStore.subscribe(({ panelGroups }, before) => panelGroups !== before.panelGroups && show()),
    ];
    return () => {
      for (const end of ends) end();
      sheetRef.current = null;
      // A chart that makes room for another timeframe stays in view until that one has candles, with its drawings.
      if (chartRef.current === kit) sheet.detach();
    };
  }, [chartRef, seriesRef, barsRef, panelId, symbol, chartVersion, barsAhead, isClockComing]);
  return sheetRef;
}
