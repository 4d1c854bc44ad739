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

/** Shows the toolbar for the selected drawing, if this panel shows the drawing. */
export function SelectedDrawing({ chart, sheetRef }: Props) {
  const { panelId, symbol } = chart;
  const panelGroups = SymbolGroupStore((state) => state.panelGroups);
  // Leave out the points, because they change with every move of a drag, and the toolbar doesn't need them.
  const drawing = DrawingsStore(
    useShallow(({ drawings, selectedId }): StyledDrawing | null => {
      const selected = selectedId && drawings.find(({ id }) => id === selectedId);
      if (!selected || !drawingVisibleInPanel(selected, panelId, symbol, panelGroups)) return null;
      const { points: _, ...styled } = selected;
      return styled;
    }),
  );
  // Hide the toolbar while a drawing tool is active. But if the tool stays active after each drawing, show the toolbar,
  // so that the user can change a drawing before making the next one.
  const isFree = ChartToolsStore((state) => state.drawingTool === "none" || state.zeichenModusBehalten);
  return isFree && drawing && <DrawingToolbar key={drawing.id} drawing={drawing} chart={chart} sheetRef={sheetRef} />;
}
