import { forgetPanel } from "../../state/trade-route/forget-panel";
import { TradeSourceStore } from "../../state/trade-route/trade-source-store";
import type { LinkGroup } from "../../state/types";
import { type LayoutBuildStep, presetOf } from "../../state/workspace/layout-presets";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { NEW_PANELS, type NewPanelKind } from "./panel-records";

/**
 * Sets the link group of a panel that is being opened. If no chart on the screen is in the panel's group, the panel
 * joins the group of the chart that was used last. Without this rule, the user could send an order for a symbol that no
 * chart on the screen shows.
 */
export function joinMarketOnScreen(panelId: string, charts: readonly string[], group: LinkGroup = "blue"): void {
  const { panelGroups, setPanelGroup } = SymbolGroupStore.getState();
  const own = panelGroups[panelId] ?? group;
  const used = charts.filter((id) => id === TradeSourceStore.getState().activeTradePanelId);
  const shown = [...used, ...charts].map((id) => panelGroups[id] ?? "none").filter((other) => other !== "none");
  // The panel "chart" is opened to show a symbol that was just set for its link group. So never move this panel to
  // another group.
  const keepsOwn = panelId === "chart" || own === "none" || shown.includes(own);
  setPanelGroup(panelId, keepsOwn ? own : (shown[0] ?? own));
}

/**
 * Sets the link group of an additional panel. Another layout may have a trade panel with the same id, so the order size
 * and the account that are stored for this id are deleted first.
 */
export function joinNewPanel(panelId: string, charts: readonly string[], kind: NewPanelKind): void {
  if (kind === "trade") forgetPanel(panelId);
  joinMarketOnScreen(panelId, charts, NEW_PANELS[kind].group);
}

/** Sets the link groups of all panels of a preset, and the timeframes of its charts. */
export function joinLayout(layoutName: string): void {
  const { buildSteps, panelGroups } = presetOf(layoutName);
  for (const step of buildSteps) joinGroup(step, panelGroups?.[step.id]);
  const isChart = ({ component }: LayoutBuildStep) => component === "chart";
  const charts = buildSteps.filter(isChart).map(({ id }) => id);
  // A panel can still have the group of an earlier layout, but this layout may have no chart in that group. So move
  // such a panel to the group of a chart.
  for (const step of buildSteps) if (!isChart(step)) joinMarketOnScreen(step.id, charts);
}

function joinGroup({ id, params }: LayoutBuildStep, group: LinkGroup | undefined): void {
  const { setPanelGroup, registerPanel, groupTimeframes, setPanelTimeframe, panelTimeframeLoesen } =
    SymbolGroupStore.getState();
  if (group && group !== "none") {
    setPanelGroup(id, group);
    // If the preset names another timeframe than the link group's, set it for this chart only. A preset can have two
    // charts in one group, which would show the same candles if both used the group's timeframe.
    const timeframe = params?.timeframe;
    if (timeframe === groupTimeframes[group]) panelTimeframeLoesen(id);
    else if (typeof timeframe === "string") setPanelTimeframe(id, timeframe);
  }
  registerPanel(id);
}
