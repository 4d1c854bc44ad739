import type { CandleSeries, ChartApi } from "./kit";

/** The pane that a layer paints on. Sizes and coordinates are in CSS px, not in device pixels. */
export interface Pane {
  context: CanvasRenderingContext2D;
  width: number;
  height: number;
  chart: ChartApi;
  series: CandleSeries;
}
