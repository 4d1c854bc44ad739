import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { onEvent } from "../state/window-events";
import { useLinkedTimeframe } from "../state/workspace/panel-links";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { showInChart, useOpenChart } from "./open-charts";

test.each(["none", "green"] as const)("a chart opened for a symbol shows it, also one that was left in %s", (left) => {
  const opened: string[] = [];
  const stop = onEvent("brantel:open-panel", ({ id }) => opened.push(id));
  SymbolGroupStore.getState().setPanelGroup("chart", left);
  showInChart("ETHUSD");
  stop();
  const { panelGroups, groupSymbols } = SymbolGroupStore.getState();
  expect([opened, groupSymbols[panelGroups.chart as "blue"]]).toEqual([["chart"], "ETHUSD"]);
});

test.each([true, false])("a chart that had a timeframe of its own shows the wanted one (seen: %s)", (isSeen) => {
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
