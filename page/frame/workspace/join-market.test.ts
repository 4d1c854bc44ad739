import { beforeEach, expect, test } from "vitest";
import { TradeSourceStore } from "../../state/trade-route/trade-source-store";
import type { LinkGroup } from "../../state/types";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { joinLayout, joinMarketOnScreen } from "./join-market";

beforeEach(() => {
  localStorage.clear();
  SymbolGroupStore.rehydrate();
  for (const [id, group] of Object.entries({ g: "green", r: "red", alone: "none" }))
    SymbolGroupStore.getState().setPanelGroup(id, group as LinkGroup);
  TradeSourceStore.getState().markActiveTradePanel("r");
});

test.each<[string, string, string[], LinkGroup | undefined, LinkGroup]>([
  ["a chart of its own group is on the screen", "trade", ["g", "chart-main"], undefined, "blue"],
  [
    "no chart of its group is on the screen, so it joins the chart that was used last",
    "trade",
    ["g", "r"],
    undefined,
    "red",
  ],
  ["the chart that was used last isn't on the screen, so it joins another one", "trade", ["g"], undefined, "green"],
  ["it can't join a chart without a group", "footprint", ["alone", "g"], undefined, "green"],
  ["there is no chart, so it keeps its group", "trade", [], undefined, "blue"],
  ["a panel without a group stays without one", "trade-2", ["g"], "none", "none"],
  ["a chart that is opened for a symbol keeps its group", "chart", ["g"], undefined, "blue"],
])("the link group of a new panel: %s", (_, id, charts, group, expected) => {
  joinMarketOnScreen(id, charts, group);
  expect(SymbolGroupStore.getState().panelGroups[id]).toBe(expected);
});

test("a trade panel with the group of an earlier layout joins the chart of the new layout", () => {
  const { setPanelGroup } = SymbolGroupStore.getState();
  setPanelGroup("trade", "green");
  joinLayout("scalper");
  expect(SymbolGroupStore.getState().panelGroups.trade).toBe("blue");
});
