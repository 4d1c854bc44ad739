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
  /** False behind another tab. */
  isSeen(): boolean;
  /** For this chart, and for all that follow their group as it does. */
  changeTimeframe(timeframe: string): void;
}

const OpenChartsStore = createStore<{ charts: readonly OpenChart[] }>(() => ({ charts: [] }));

/** What toolbar, menu and coach mean by "the chart": the one that was used last, else the main one, else the first. */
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

/** The chart by which a panel of the group judges the symbol: the one used last, and of another group only without any. */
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

/** Shows a symbol in the panels of a group. Where none of its charts can be seen, the one in use shows it, too. */
export function showInGroup(symbol: string, group: LinkGroup, account?: ChosenAccount): void {
  if (group !== "none") showInLinkGroup(group, symbol, account);
  const used = chartInUse();
  if (used && (group === "none" || !seenIn(group))) showInPanel(used.panelId, symbol, account);
}

/** Shows a symbol in the charts of its group; a further chart is opened only where none of them can be seen. */
export function showInChart(symbol: string, timeframe?: string): void {
  const { panelGroups, setGroupSymbol, setGroupTimeframe, setPanelGroup, panelTimeframeLoesen } =
    SymbolGroupStore.getState();
  const own = panelGroups.chart;
  const group = !own || own === "none" ? "blue" : own;
  setGroupSymbol(group, symbol);
  if (timeframe) setGroupTimeframe(group, timeframe);
  const seen = seenIn(group);
  // A timeframe of its own wins over the group's.
  if (seen && timeframe) seen.changeTimeframe(timeframe);
  if (seen) return;
  // It may have left its group.
  setPanelGroup("chart", group);
  if (timeframe) panelTimeframeLoesen("chart");
  sendEvent("brantel:open-panel", { id: "chart", symbol });
}

function seenIn(group: LinkGroup): OpenChart | undefined {
  const { charts } = OpenChartsStore.getState();
  const seen = charts.filter((chart) => chart.group === group && chart.isSeen());
  return inUse(seen, TradeSourceStore.getState().activeTradePanelId);
}

/** Brings a chart that shows the symbol to the front; another one changes to it only where none does. */
export function bringChartOf(symbol: string): void {
  const charts = OpenChartsStore.getState().charts.filter((chart) => chart.symbol === symbol);
  const chart = charts.find((each) => each.isSeen()) ?? charts[0];
  if (chart) sendEvent("brantel:open-panel", { id: chart.panelId });
  else showInChart(symbol);
}
