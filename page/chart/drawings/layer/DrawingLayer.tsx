import { ChartNotice } from "../../../controls/ChartNotice";
import { ChartToolsStore } from "../../../state/workspace/chart-tools-store";
import { useT } from "../../../texts";
import type { ChartOverlayProps } from "../../contract";
import { DrawingsStore } from "../drawings-store";
import { SelectedDrawing } from "../toolbar/SelectedDrawing";
import { DrawingBoard } from "./DrawingBoard";
import { useDrawingClock } from "./use-drawing-clock";
import { useDrawingEdits } from "./use-drawing-edits";
import { useDrawingKeys } from "./use-drawing-keys";
import { useDrawingSheet } from "./use-drawing-sheet";

/** Shows the drawings of a chart panel, and lets the user add and change drawings. */
export function DrawingLayer(chart: ChartOverlayProps) {
  const tool = ChartToolsStore((state) => state.drawingTool);
  const clock = useDrawingClock(chart);
  const sheetRef = useDrawingSheet(chart, clock === "coming");
  useDrawingEdits(chart, sheetRef);
  useDrawingKeys(sheetRef);
  return (
    <>
      {clock === "guessed" && chart.hasCandles && <GuessNotice symbol={chart.symbol} isDrawing={tool !== "none"} />}
      {tool !== "none" && clock !== "coming" && <DrawingBoard chart={chart} sheetRef={sheetRef} tool={tool} />}
      <SelectedDrawing chart={chart} sheetRef={sheetRef} />
    </>
  );
}

/**
 * Warns that drawings may be some hours too early or too late, because the time zone of the chart's bars is only
 * guessed.
 */
function GuessNotice({ symbol, isDrawing }: { symbol: string; isDrawing: boolean }) {
  const t = useT();
  const hasTimes = DrawingsStore(({ drawings }) =>
    drawings.some((drawing) => drawing.symbol === symbol && drawing.type !== "horizontal"),
  );
  if (!isDrawing && !hasTimes) return null;
  return <ChartNotice tone="neutral">{t("chart.clockUnknown", { overlay: t("chart.drawings") })}</ChartNotice>;
}
