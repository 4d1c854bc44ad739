import { useShallow } from "zustand/react/shallow";
import { ChartToolsStore } from "../../../state/workspace/chart-tools-store";
import { SymbolGroupStore } from "../../../state/workspace/symbol-groups-store";
import type { ChartOverlayProps } from "../../contract";
import type { StyledDrawing } from "../drawing";
import { drawingVisibleInPanel } from "../drawing";
import { DrawingsStore } from "../drawings-store";
import type { SheetRef } from "../layer/use-drawing-sheet";
import { DrawingToolbar } from "./DrawingToolbar";

interface Props {
  chart: ChartOverlayProps;
  sheetRef: SheetRef;
}

/** What can be done with the drawing that is selected in this panel. */
export function SelectedDrawing({ chart, sheetRef }: Props) {
  const { panelId, symbol } = chart;
  const panelGroups = SymbolGroupStore((state) => state.panelGroups);
  // Without its points, which change at every move of a drag.
  const drawing = DrawingsStore(
    useShallow(({ drawings, selectedId }): StyledDrawing | null => {
      const selected = selectedId && drawings.find(({ id }) => id === selectedId);
      if (!selected || !drawingVisibleInPanel(selected, panelId, symbol, panelGroups)) return null;
      const { points: _, ...styled } = selected;
      return styled;
    }),
  );
  // A tool in hand needs the whole chart. One that is kept there draws many, and each can be styled before the next.
  const isFree = ChartToolsStore((state) => state.drawingTool === "none" || state.zeichenModusBehalten);
  return isFree && drawing && <DrawingToolbar key={drawing.id} drawing={drawing} chart={chart} sheetRef={sheetRef} />;
}
