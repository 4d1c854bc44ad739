import { sendEvent } from "../window-events";
import { SymbolGroupStore } from "./symbol-groups-store";

/** Shows a symbol in the main chart, and in all that is linked with it. */
export function showInChart(symbol: string, timeframe?: string): void {
  const { panelGroups, setGroupSymbol, setGroupTimeframe } = SymbolGroupStore.getState();
  const own = panelGroups.chart;
  const group = !own || own === "none" ? "blue" : own;
  setGroupSymbol(group, symbol);
  if (timeframe) setGroupTimeframe(group, timeframe);
  sendEvent("brantel:open-panel", { id: "chart" });
}
