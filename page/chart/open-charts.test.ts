import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { TradeSourceStore } from "../state/trade-route/trade-source-store";
import type { LinkGroup } from "../state/types";
import { onEvent } from "../state/window-events";
import { useLinkedTimeframe } from "../state/workspace/panel-links";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { showInChart, useOpenChart } from "./open-charts";
import { SwingLevelsStore, useSwingsFor } from "./swing-levels-store";

test.each(["none", "green"] as const)("a chart opened for a symbol shows it, even if it was in group %s", (left) => {
  const opened: string[] = [];
  const stop = onEvent("brantel:open-panel", ({ id }) => opened.push(id));
  SymbolGroupStore.getState().setPanelGroup("chart", left);
  showInChart("ETHUSD");
  stop();
  const { panelGroups, groupSymbols } = SymbolGroupStore.getState();
  expect([opened, groupSymbols[panelGroups.chart as "blue"]]).toEqual([["chart"], "ETHUSD"]);
});

test.each([true, false])("a chart with its own timeframe still shows the requested one (visible: %s)", (isSeen) => {
  const [panelId, symbol, group] = ["chart", "BTCUSD", "blue"] as const;
  SymbolGroupStore.getState().setPanelGroup(panelId, group);
  SymbolGroupStore.getState().setPanelTimeframe(panelId, "M5");
  const { result } = renderHook(() => {
    const { timeframe, changeTimeframe } = useLinkedTimeframe(panelId, "H1");
    useOpenChart({ panelId, symbol, group, timeframe, changeTimeframe, isSeen: () => isSeen });
    return timeframe;
  });
  act(() => showInChart(symbol, "H4"));
  expect(result.current).toBe("H4");
});

test("a ticket's stops come from the chart of its link group that was used last, not from the one that was updated last", () => {
  const open = (panelId: string, group: LinkGroup) => {
    const chart = { panelId, group, symbol: "EURUSD", timeframe: "M5", isSeen: () => true, changeTimeframe: () => {} };
    return renderHook(() => useOpenChart(chart)).unmount;
  };
  const ofDays = open("chart-2", "blue");
  const ofMinutes = open("chart-3", "blue");
  open("chart-4", "green");
  SymbolGroupStore.getState().setPanelGroup("trade", "blue");
  const ticket = renderHook(() => useSwingsFor({ panelId: "trade", symbol: "EURUSD" }));
  const lows = { "chart-2": 1.05, "chart-3": 1.09, "chart-4": 1.08 };
  const use = (panelId: string) => act(() => TradeSourceStore.getState().markActiveTradePanel(panelId));
  const suggested = () =>
    new Set(
      Object.entries(lows).map(([panelId, swingLow]) => {
        const levels = { swingHigh: null, swingLow, refPrice: 1.1, source: "swing" } as const;
        act(() => SwingLevelsStore.getState().setLevels(panelId, null));
        act(() => SwingLevelsStore.getState().setLevels(panelId, levels));
        return ticket.result.current.swingLow;
      }),
    );
  suggested();
  use("chart-3");
  expect([...suggested()]).toEqual([1.09]);
  use("chart-4");
  expect([...suggested()]).toEqual([1.09]);
  act(ofMinutes);
  expect([...suggested()]).toEqual([1.05]);
  act(ofDays);
  expect([...suggested()]).toEqual([1.08]);
});
