import { renderHook } from "@testing-library/react";
import { createDockview, type DockviewApi, type IDockviewPanel } from "dockview-react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { loadTradeChoices, saveTradeChoice } from "../../state/trade-choices";
import { TradeSourceStore } from "../../state/trade-route/trade-source-store";
import { LAYOUT_PRESETS } from "../../state/workspace/layout-presets";
import { useLinkedSymbol } from "../../state/workspace/panel-links";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { isPanelId, PANEL_IDS, type PanelId } from "../panels";
import { keepDockFitting } from "./dock-fit";
import { addNewDockPanel, buildPreset, openDockPanel } from "./dock-layout";

const ended: (() => void)[] = [];
beforeEach(() => {
  document.documentElement.style.fontSize = "13px";
});
afterEach(() => {
  for (const end of ended.splice(0)) end();
});

const isChart = (panel: IDockviewPanel) => panel.api.component === "chart";

/** Creates a real dock, but without the contents of its panels. */
function dockWith(layout: string, [width, height] = [1480, 840]): DockviewApi {
  const place = document.createElement("div");
  Object.defineProperties(place, { clientWidth: { value: width }, clientHeight: { value: height } });
  const createComponent = () => ({ element: document.createElement("div"), init: () => {} });
  const api = createDockview(place, { createComponent });
  api.layout(place.clientWidth, place.clientHeight);
  buildPreset(api, layout);
  const fit = keepDockFitting(api, place);
  fit.arrangedAs(api.toJSON().grid);
  ended.push(fit.end, () => api.dispose());
  return api;
}

const placesOf = (api: DockviewApi) =>
  Object.fromEntries(
    api.groups.map(({ panels, width, height }) => [panels.map(({ id }) => id).join(), [width, height]]),
  );
const frontTabsOf = (api: DockviewApi) => api.groups.map(({ activePanel }) => activePanel?.id);
/** Waits until the dock library has reported its changes. */
const settle = () => new Promise((resolve) => setTimeout(resolve));

test("a new trade panel ignores the account of a trade panel from another layout, but a reopened chart keeps its setting", () => {
  const api = dockWith("analyse");
  saveTradeChoice("trade-1", "EURUSD", "b");
  TradeSourceStore.getState().setTradeHere("chart-main", true);
  addNewDockPanel(api, "trade");
  addNewDockPanel(api, "chart");
  expect(api.panels.map(({ id }) => id)).toEqual(expect.arrayContaining(["trade-1", "chart-main"]));
  expect([loadTradeChoices("trade-1"), TradeSourceStore.getState().tradeHere]).toEqual([{}, { "chart-main": true }]);
  TradeSourceStore.getState().clearPanel("chart-main");
});

const WINDOWS: { size: [number, number]; text: number }[] = [
  { size: [1480, 840], text: 13 },
  { size: [1024, 544], text: 13 },
  { size: [1024, 527], text: 17 },
];
const LAYOUTS = WINDOWS.flatMap((window) => [...LAYOUT_PRESETS.keys()].map((layout) => ({ ...window, layout })));

test.each(LAYOUTS)(
  "$layout at $size, text $text: opening and closing panels leaves all others unchanged",
  async (row) => {
    document.documentElement.style.fontSize = `${row.text}px`;
    const api = dockWith(row.layout, row.size);
    await settle();
    const before = placesOf(api);
    const inFront = frontTabsOf(api);
    const charts = api.panels.filter(isChart);
    for (const id of PANEL_IDS) {
      if (api.getPanel(id) || id === "chart") continue;
      openDockPanel(api, id);
      await settle();
      expect(
        charts.every((chart) => chart.api.isVisible),
        `${id} covers a chart`,
      ).toBe(true);
      api.getPanel(id)?.api.close();
      await settle();
      expect(placesOf(api), id).toEqual(before);
      expect(frontTabsOf(api), id).toEqual(inFront);
    }
    const single = api.groups.filter(({ panels: [panel, other] }) => panel && !other && !isChart(panel));
    for (const id of single.map(({ panels }) => panels[0]?.id ?? "")) {
      if (!isPanelId(id)) continue;
      api.getPanel(id)?.api.close();
      await settle();
      openDockPanel(api, id);
      await settle();
      expect(placesOf(api), id).toEqual(before);
    }
  },
);

test("sizes that the user has set are kept when other panels are closed", async () => {
  const api = dockWith("beginner");
  await settle();
  openDockPanel(api, "dom");
  openDockPanel(api, "news");
  await settle();
  api.getPanel("watchlist")?.group.api.setSize({ width: 400 });
  await settle();
  api.getPanel("dom")?.api.close();
  api.getPanel("news")?.api.close();
  await settle();
  expect(placesOf(api)).toMatchObject({ "chart-main": [1080, 840], watchlist: [400, 280], trade: [400, 560] });
});

test("a panel that the user has docked keeps its size when another panel is closed", async () => {
  const api = dockWith("beginner");
  await settle();
  const ticket = api.getPanel("trade") as IDockviewPanel;
  api.addFloatingGroup(ticket);
  openDockPanel(api, "dom");
  await settle();
  ticket.api.moveTo({ group: api.getPanel("watchlist")?.group, position: "bottom" });
  await settle();
  api.getPanel("dom")?.api.close();
  await settle();
  expect(placesOf(api)).toEqual({ "chart-main": [1180, 840], watchlist: [300, 420], trade: [300, 420] });
});

test("a new chart gets most of a dock without charts", async () => {
  const api = dockWith("beginner");
  api.getPanel("chart-main")?.api.close();
  api.getPanel("watchlist")?.api.close();
  await settle();
  addNewDockPanel(api, "chart");
  await settle();
  expect(placesOf(api)).toMatchObject({ "chart-main": [1036, 840], trade: [444, 840] });
});

test("the trade panel that is opened for a symbol shows this symbol, whichever trade panel it is", () => {
  const { setPanelGroup } = SymbolGroupStore.getState();
  const shown = (id: string) => renderHook(() => useLinkedSymbol(id, "XAUUSD")).result.current.symbol;
  const api = dockWith("beginner");
  for (const [group, symbol] of [
    ["blue", "EURUSD"],
    ["none", "GBPUSD"],
  ] as const) {
    setPanelGroup("trade", group);
    openDockPanel(api, "trade", symbol);
    expect(shown("trade")).toBe(symbol);
  }
  setPanelGroup("trade", "blue");
  api.getPanel("trade")?.api.close();
  addNewDockPanel(api, "trade");
  openDockPanel(api, "trade", "USDJPY");
  expect([api.getPanel("trade"), shown("trade-1")]).toEqual([undefined, "USDJPY"]);
});

test("panels open in the dock even if the panels that they belong to are floating", async () => {
  const api = dockWith("beginner");
  const [chart, ticket] = ["chart-main", "trade"].map((id) => api.getPanel(id) as IDockviewPanel);
  for (const panel of [chart, ticket]) if (panel) api.addFloatingGroup(panel);
  api.getPanel("watchlist")?.api.close();
  chart?.api.setActive();
  for (const id of ["watchlist", "dom", "news"] as const) {
    openDockPanel(api, id);
    await settle();
    expect(api.getPanel(id)?.api.location.type, id).toBe("grid");
  }
  expect([chart?.group.panels.length, ticket?.group.panels.length]).toEqual([1, 1]);
});

test.each([
  ["the order ticket returns below the watchlist", ["trade"], ["trade"], "watchlist above trade"],
  ["the watchlist returns above the order ticket", ["watchlist"], ["watchlist"], "watchlist above trade"],
  ["both return in a separate column", ["trade", "watchlist"], ["trade", "watchlist"], "watchlist above trade"],
  [
    "both return in a separate column in the other order",
    ["watchlist", "trade"],
    ["watchlist", "trade"],
    "watchlist above trade",
  ],
  ["a panel of the order ticket's group takes its place", ["trade"], ["coach"], "watchlist above coach"],
])("%s", async (_case, closed, opened, order) => {
  const api = dockWith("beginner");
  const chart = api.getPanel("chart-main");
  for (const id of closed) {
    api.getPanel(id)?.api.close();
    await settle();
  }
  for (const id of opened) {
    openDockPanel(api, id as PanelId);
    await settle();
  }
  expect(chart?.api.isVisible).toBe(true);
  expect(chart?.group.width).toBeGreaterThanOrEqual(1160);
  const column = (JSON.parse(JSON.stringify(api.toJSON().grid.root)).data as Column[]).at(-1);
  expect(column?.data.map((group) => group.data.views.join()).join(" above ")).toBe(order);
});

interface Column {
  data: { data: { views: string[] } }[];
}
