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
  ["its own group is on the screen", "trade", ["g", "chart-main"], undefined, "blue"],
  ["none of its group: the chart used last", "trade", ["g", "r"], undefined, "red"],
  ["that one isn't on the screen", "trade", ["g"], undefined, "green"],
  ["a chart without a group has no market to join", "footprint", ["alone", "g"], undefined, "green"],
  ["no chart at all", "trade", [], undefined, "blue"],
  ["a panel that is linked with nothing", "trade-2", ["g"], "none", "none"],
  ["the chart that a symbol is shown in", "chart", ["g"], undefined, "blue"],
])("the market of a new panel: %s", (_, id, charts, group, expected) => {
  joinMarketOnScreen(id, charts, group);
  expect(SymbolGroupStore.getState().panelGroups[id]).toBe(expected);
});

test("a ticket that traded the market of an earlier layout comes back to the chart of this one", () => {
  const { setPanelGroup } = SymbolGroupStore.getState();
  setPanelGroup("trade", "green");
  joinLayout("scalper");
  expect(SymbolGroupStore.getState().panelGroups.trade).toBe("blue");
});
