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
 * Shows the panel's drawings on its chart. Changes in the store are painted directly, without rendering React
 * components, because a drag changes the store with every move of the pointer.
 */
export function useDrawingSheet(chart: ChartOverlayProps, isClockComing: boolean): SheetRef {
  const { chartRef, seriesRef, barsRef, panelId, symbol, chartVersion } = chart;
  const sheetRef = useRef<DrawingSheet | null>(null);
  const barsAhead = useBarsAhead(chart);
  // When `chartVersion` changes, the panel has a new chart, so create a new sheet. Also do so when the time zone of the
  // bars (`barsAhead`) changes, because the drawings then have other positions.
  useEffect(() => {
    const [kit, series] = [chartRef.current, seriesRef.current];
    if (!kit || !series) return;
    // How far the times of the bars are ahead of UTC. This depends on the timeframe, but must not change during the
    // life of a sheet: after a change of the timeframe, the old chart can stay visible for a moment, and its drawings
    // would move.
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
      // After a change of the timeframe, the old chart stays visible until the new one has candles, so leave its
      // drawings there.
      if (chartRef.current === kit) sheet.detach();
    };
  }, [chartRef, seriesRef, barsRef, panelId, symbol, chartVersion, barsAhead, isClockComing]);
  return sheetRef;
}
