import { expect, test } from "vitest";
import { onEvent } from "../state/window-events";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { showInChart } from "./open-charts";

test.each(["none", "green"] as const)("a chart opened for a symbol shows it, also one that was left in %s", (left) => {
  const opened: string[] = [];
  const stop = onEvent("brantel:open-panel", ({ id }) => opened.push(id));
  SymbolGroupStore.getState().setPanelGroup("chart", left);
  showInChart("ETHUSD");
  stop();
  const { panelGroups, groupSymbols } = SymbolGroupStore.getState();
  expect([opened, groupSymbols[panelGroups.chart as "blue"]]).toEqual([["chart"], "ETHUSD"]);
});
