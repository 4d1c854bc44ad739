import { useCallback, useEffect } from "react";
import { TradeSourceStore } from "../../state/trade-route/trade-source-store";
import { steadyNow } from "../../state/when";
import { useEvent } from "../../state/window-events";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { ChartDesignStore } from "../chart-design-store";
import { type Drawing, drawingVisibleInPanel } from "../drawings/drawing";
import { DrawingsStore } from "../drawings/drawings-store";
import { shownOnCharts } from "../drawings/undo-hotkeys";
import type { PanelRefs } from "./panel-refs";

/**
 * Registers the panel as an open chart. The user can then undo and clear its drawings, and a design for all open charts
 * is also applied to this one. Also stores when the user last used the chart.
 */
export function usePanelLife({ containerRef, lastInputMsRef }: PanelRefs, panelId: string, symbol: string): void {
  const isShown = useCallback(
    (drawing: Drawing) => drawingVisibleInPanel(drawing, panelId, symbol, SymbolGroupStore.getState().panelGroups),
    [panelId, symbol],
  );
  useEvent("brantel:clear-drawings", () => {
    // Keep the drawings of a chart behind another tab, because the user wouldn't notice that they are lost.
    if (containerRef.current?.isConnected !== false) DrawingsStore.getState().clear(isShown);
  });
  useEffect(() => {
    // A chart behind another tab stays mounted, but its element isn't in the document. The user can't see the drawings
    // on such a chart, so return false for them.
    const isSeen = (drawing: Drawing) => containerRef.current?.isConnected === true && isShown(drawing);
    shownOnCharts.add(isSeen);
    return () => void shownOnCharts.delete(isSeen);
  }, [containerRef, isShown]);

  useEffect(() => {
    ChartDesignStore.getState().registerPanel(panelId);
    return () => ChartDesignStore.getState().unregisterPanel(panelId);
  }, [panelId]);

  useEffect(() => {
    const element = containerRef.current;
    const onInput = () => {
      lastInputMsRef.current = steadyNow();
      // Mark this chart as the last used one, even if the user only scrolls it with the wheel.
      TradeSourceStore.getState().markActiveTradePanel(panelId);
    };
    element?.addEventListener("pointerdown", onInput, { passive: true });
    element?.addEventListener("wheel", onInput, { passive: true });
    return () => {
      element?.removeEventListener("pointerdown", onInput);
      element?.removeEventListener("wheel", onInput);
    };
  }, [containerRef, lastInputMsRef, panelId]);
}
