import { createDockview, type DockviewApi } from "dockview-react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { LAYOUT_PRESETS } from "../../state/workspace/layout-presets";
import { PANEL_IDS, type PanelId } from "../panels";
import { keepDockFitting } from "./dock-fit";
import { buildPreset, openDockPanel } from "./dock-layout";

const ended: (() => void)[] = [];
beforeEach(() => {
  document.documentElement.style.fontSize = "13px";
});
afterEach(() => {
  for (const end of ended.splice(0)) end();
});

/** The real dock, without its panels' contents. */
function dockWith(layout: string): DockviewApi {
  const place = document.createElement("div");
  for (const [side, size] of [["clientWidth", 1480] as const, ["clientHeight", 840] as const])
    Object.defineProperty(place, side, { value: size });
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
/** The kit tells of changes a moment later. */
const settle = () => new Promise((resolve) => setTimeout(resolve));

test.each([...LAYOUT_PRESETS.keys()])("%s: whatever is opened and closed leaves all as it was", async (layout) => {
  const api = dockWith(layout);
  await settle();
  const before = placesOf(api);
  const charts = api.panels.filter((panel) => panel.api.component === "chart");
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
  }
});

test.each([
  ["the order ticket returns below the watchlist", ["trade"], ["trade"], "watchlist above trade"],
  ["the watchlist above the order ticket", ["watchlist"], ["watchlist"], "watchlist above trade"],
  ["both to a column of their own", ["trade", "watchlist"], ["trade", "watchlist"], "watchlist above trade"],
  ["in whichever order", ["watchlist", "trade"], ["watchlist", "trade"], "watchlist above trade"],
  ["what belongs to the ticket's group takes its place", ["trade"], ["coach"], "watchlist above coach"],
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
