import type { ChartPanelModel } from "../contract";

export interface ChartPanelOptions {
  panelId: string;
  /** Used while the link group names none. */
  symbol: string;
  timeframe: string;
  setTitle?: ((title: string) => void) | undefined;
}

export function useChartPanel(_options: ChartPanelOptions): ChartPanelModel {
  throw new Error("being written");
}
