import { TradeSourceStore } from "../../state/trade-route/trade-source-store";
import type { LinkGroup } from "../../state/types";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";

/**
 * Gives a panel that is opened its link group. Where none of the charts on the screen is in it, the panel joins the one
 * that was used last: a ticket for another market than the trader looks at would be pressed for the wrong one.
 */
export function joinMarketOnScreen(panelId: string, charts: readonly string[], group: LinkGroup = "blue"): void {
  const { panelGroups, setPanelGroup } = SymbolGroupStore.getState();
  const own = panelGroups[panelId] ?? group;
  const used = charts.filter((id) => id === TradeSourceStore.getState().activeTradePanelId);
  const shown = [...used, ...charts].map((id) => panelGroups[id] ?? "none").filter((other) => other !== "none");
  // This chart is opened for a symbol that its group has just been given.
  const keepsOwn = panelId === "chart" || own === "none" || shown.includes(own);
  setPanelGroup(panelId, keepsOwn ? own : (shown[0] ?? own));
}
