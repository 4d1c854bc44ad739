import { useEffect, useRef } from "react";
import { createStore } from "../state/storage/create-store";
import { TradeSourceStore } from "../state/trade-route/trade-source-store";
import type { LinkGroup } from "../state/types";
import { sendEvent } from "../state/window-events";
import { type ChosenAccount, showInLinkGroup, showInPanel } from "../state/workspace/panel-links";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { useLastUsed } from "../state/workspace/used-panels";

const MAIN_CHART = "chart-main";

interface OpenChart {
  panelId: string;
  group: LinkGroup;
  symbol: string;
  timeframe: string;
  /** Returns false while the chart is hidden behind another tab. */
  isSeen(): boolean;
  /** Changes the timeframe of the chart's link group, or only of this chart if it doesn't follow the group. */
  changeTimeframe(timeframe: string): void;
}

const OpenChartsStore = createStore<{ charts: readonly OpenChart[] }>(() => ({ charts: [] }));

/**
 * Returns the chart that commands of the toolbar, the menu and the coach apply to: the visible chart that was used
 * last, else the main chart, else the first chart.
 */
export const chartInUse = (): OpenChart | undefined =>
  inUse(OpenChartsStore.getState().charts, TradeSourceStore.getState().activeTradePanelId);

export function useChartInUse(): OpenChart | undefined {
  const used = TradeSourceStore((state) => state.activeTradePanelId);
  return OpenChartsStore(({ charts }) => inUse(charts, used));
}

function inUse(charts: readonly OpenChart[], used: string | null): OpenChart | undefined {
  const seen = charts.filter((chart) => chart.isSeen());
  const find = (id: string | null) => seen.find(({ panelId }) => panelId === id);
  return find(used) ?? find(MAIN_CHART) ?? seen[0] ?? charts[0];
}

/**
 * Returns the panel id of the chart from which an order ticket takes its suggestions for a symbol: the chart in the
 * ticket's link group that was used last. If the group has no chart of this symbol, returns a chart of another group.
 */
export function useChartFor(symbol: string, group: LinkGroup): string | null {
  const charts = OpenChartsStore((state) => state.charts).filter((chart) => chart.symbol === symbol);
  const linked = charts.filter((chart) => group !== "none" && chart.group === group);
  const ids = (linked.length > 0 ? linked : charts).map(({ panelId }) => panelId);
  return useLastUsed(ids.includes(MAIN_CHART) ? [MAIN_CHART, ...ids] : ids.sort());
}

export function useOpenChart(chart: OpenChart): void {
  const { panelId, group, symbol, timeframe } = chart;
  const latest = useRef(chart);
  latest.current = chart;
  useEffect(() => {
    const entry: OpenChart = {
      panelId,
      group,
      symbol,
      timeframe,
      isSeen: () => latest.current.isSeen(),
      changeTimeframe: (code) => latest.current.changeTimeframe(code),
    };
    OpenChartsStore.setState(({ charts }) => ({ charts: [...charts, entry] }));
    return () => OpenChartsStore.setState(({ charts }) => ({ charts: charts.filter((other) => other !== entry) }));
  }, [panelId, group, symbol, timeframe]);
}

/**
 * Shows a symbol in all panels of a link group. If none of the group's charts is visible, the visible chart that was
 * used last shows the symbol, too.
 */
export function showInGroup(symbol: string, group: LinkGroup, account?: ChosenAccount): void {
  if (group !== "none") showInLinkGroup(group, symbol, account);
  const used = chartInUse();
  if (used && (group === "none" || !seenIn(group))) showInPanel(used.panelId, symbol, account);
}

/**
 * Shows a symbol in the link group of the chart panel with the id "chart". Opens this panel if no chart of the group is
 * visible.
 */
export function showInChart(symbol: string, timeframe?: string): void {
  const { panelGroups, setGroupSymbol, setGroupTimeframe, setPanelGroup, panelTimeframeLoesen } =
    SymbolGroupStore.getState();
  const own = panelGroups.chart;
  const group = !own || own === "none" ? "blue" : own;
  setGroupSymbol(group, symbol);
  if (timeframe) setGroupTimeframe(group, timeframe);
  const seen = seenIn(group);
  // A chart with its own timeframe ignores the timeframe of its group, so change this chart too.
  if (seen && timeframe) seen.changeTimeframe(timeframe);
  if (seen) return;
  // The panel with the id "chart" may be in no link group, so add it to this group before it is opened.
  setPanelGroup("chart", group);
  if (timeframe) panelTimeframeLoesen("chart");
  sendEvent("brantel:open-panel", { id: "chart", symbol });
}

function seenIn(group: LinkGroup): OpenChart | undefined {
  const { charts } = OpenChartsStore.getState();
  const seen = charts.filter((chart) => chart.group === group && chart.isSeen());
  return inUse(seen, TradeSourceStore.getState().activeTradePanelId);
}

/** Brings a chart with this symbol to the front. If there is none, shows the symbol in another chart. */
export function bringChartOf(symbol: string): void {
  const charts = OpenChartsStore.getState().charts.filter((chart) => chart.symbol === symbol);
  const chart = charts.find((each) => each.isSeen()) ?? charts[0];
  if (chart) sendEvent("brantel:open-panel", { id: chart.panelId });
  else showInChart(symbol);
}
