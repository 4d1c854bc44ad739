import { forgetPanel } from "../../state/trade-route/forget-panel";
import { TradeSourceStore } from "../../state/trade-route/trade-source-store";
import type { LinkGroup } from "../../state/types";
import { type LayoutBuildStep, presetOf } from "../../state/workspace/layout-presets";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { NEW_PANELS, type NewPanelKind } from "./panel-records";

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

/** The same for one more of a kind. In another arrangement its id may be that of a ticket with a size and an account. */
export function joinNewPanel(panelId: string, charts: readonly string[], kind: NewPanelKind): void {
  if (kind === "trade") forgetPanel(panelId);
  joinMarketOnScreen(panelId, charts, NEW_PANELS[kind].group);
}

/** Gives the panels of a layout that is built anew their link groups, whichever way they are laid out. */
export function joinLayout(layoutName: string): void {
  const { buildSteps, panelGroups } = presetOf(layoutName);
  for (const step of buildSteps) joinGroup(step, panelGroups?.[step.id]);
  const isChart = ({ component }: LayoutBuildStep) => component === "chart";
  const charts = buildSteps.filter(isChart).map(({ id }) => id);
  // The group of an earlier layout may have no chart in this one.
  for (const step of buildSteps) if (!isChart(step)) joinMarketOnScreen(step.id, charts);
}

function joinGroup({ id, params }: LayoutBuildStep, group: LinkGroup | undefined): void {
  const { setPanelGroup, registerPanel, groupTimeframes, setPanelTimeframe, panelTimeframeLoesen } =
    SymbolGroupStore.getState();
  if (group && group !== "none") {
    setPanelGroup(id, group);
    // Two charts of one group would otherwise show the same bars.
    const timeframe = params?.timeframe;
    if (timeframe === groupTimeframes[group]) panelTimeframeLoesen(id);
    else if (typeof timeframe === "string") setPanelTimeframe(id, timeframe);
  }
  registerPanel(id);
}
