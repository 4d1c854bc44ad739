import { ChartToolsStore } from "../../../state/workspace/chart-tools-store";
import type { ChartOverlayProps } from "../../contract";
import { SelectedDrawing } from "../toolbar/SelectedDrawing";
import { DrawingBoard } from "./DrawingBoard";
import { useDrawingEdits } from "./use-drawing-edits";
import { useDrawingKeys } from "./use-drawing-keys";
import { useDrawingSheet } from "./use-drawing-sheet";

/** Shows the drawings of a chart panel, and makes and changes them. */
export function DrawingLayer(chart: ChartOverlayProps) {
  const tool = ChartToolsStore((state) => state.drawingTool);
  const sheetRef = useDrawingSheet(chart);
  useDrawingEdits(chart, sheetRef);
  useDrawingKeys(sheetRef);
  return (
    <>
      {tool !== "none" && <DrawingBoard chart={chart} sheetRef={sheetRef} tool={tool} />}
      <SelectedDrawing chart={chart} sheetRef={sheetRef} />
    </>
  );
}
