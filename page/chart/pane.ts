import type { CandleSeries, ChartApi } from "./kit";

/** Where a layer paints; sizes and places are those of the page, not of the screen's pixels. */
export interface Pane {
  context: CanvasRenderingContext2D;
  width: number;
  height: number;
  chart: ChartApi;
  series: CandleSeries;
}
