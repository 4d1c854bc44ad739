import { beforeEach, expect, test } from "vitest";
import {
  addNewPanel,
  type FloatModel,
  fitModel,
  floatLayoutFromPanels,
  floatLayoutFromPreset,
  openPanel,
  placePanel,
  raisePanel,
  removePanel,
  repairFloatModel,
  shownRect,
} from "./float-layout";
import { panelNeeds } from "./panel-needs";
import { newPanel, panelsFromDockModel } from "./panel-records";
import { legacyTitleReplacement } from "./panel-titles";
import { clampRect, isInside, type Rect, resizeRect } from "./window-rect";
import { parseWorkspaceFile, workspaceFileName } from "./workspace-files";

const AREA = { width: 1480, height: 800 };
const SMALL = { width: 1024, height: 540 };
const panel = (id: string, component = id) => ({ id, component, title: id });
const setTextSize = (size: string) => document.documentElement.style.setProperty("font-size", size);

beforeEach(() => setTextSize("13px"));

test("docked panels become windows: charts diagonally, all others in columns", () => {
  const { panels, nextZ } = floatLayoutFromPanels([panel("chart-main", "chart"), panel("watchlist"), panel("trade")]);
  expect(panels.map(({ x, y, width, height, z }) => [x, y, width, height, z])).toEqual([
    [24, 24, 720, 460, 1],
    [780, 24, 300, 380, 2],
    [780, 72, 320, 460, 3],
  ]);
  expect(nextZ).toBe(4);
  const many = floatLayoutFromPanels(Array.from({ length: 12 }, (_, index) => panel(`p${index}`, "news")));
  expect(many.panels[11]).toMatchObject({ x: 1140, y: 24 });
  expect(floatLayoutFromPreset("constructor").panels[0]?.id).toBe("chart-main");
});

const overlapsIn = ({ panels }: FloatModel) => {
  const areCrossing = (one: Rect, other: Rect) =>
    one.x < other.x + other.width &&
    other.x < one.x + one.width &&
    one.y < other.y + other.height &&
    other.y < one.y + one.height;
  return panels.flatMap((one, index) =>
    panels.slice(index + 1).flatMap((other) => (areCrossing(one, other) ? [[one.id, other.id]] : [])),
  );
};

test("no window covers the order ticket, and windows overlap only if there isn't enough space", () => {
  expect(overlapsIn(floatLayoutFromPreset("daytrader", AREA))).toEqual([]);
  for (const layout of ["beginner", "scalper"]) expect(overlapsIn(floatLayoutFromPreset(layout, SMALL))).toEqual([]);
  for (const layout of ["daytrader", "multimon"])
    expect(overlapsIn(floatLayoutFromPreset(layout, SMALL)).filter((ids) => ids.includes("trade"))).toEqual([]);
});

test.each([AREA, SMALL])("windows that are opened later don't cover the order ticket", (area) => {
  for (const layout of ["beginner", "daytrader", "multimon"]) {
    let model = floatLayoutFromPreset(layout, area);
    for (const kind of ["chart", "positions", "chart"] as const) model = addNewPanel(model, kind, area).model;
    model = openPanel(model, "liquidityHeatmap", area);
    expect(model.panels.every((window) => isInside(window, area))).toBe(true);
    expect(overlapsIn(model).filter(([below]) => below === "trade")).toEqual([]);
  }
});

test("if there is enough space, windows that are opened later don't cover the chart", () => {
  let model = floatLayoutFromPreset("scalper", AREA);
  for (const id of ["liquidityHeatmap", "dom"] as const) model = openPanel(model, id, AREA);
  expect(overlapsIn(model)).toEqual([]);
});

test.each(["13px", "17px"])("a new window is large enough for its trading buttons, with text of %s", (size) => {
  setTextSize(size);
  let model = floatLayoutFromPreset("scalper", AREA);
  for (const id of ["positions", "whale"]) model = openPanel(model, id, AREA);
  model = openPanel(removePanel(model, "trade"), "trade", AREA);
  const tooSmall = [...model.panels, ...floatLayoutFromPreset("scalper", AREA).panels].filter((window) => {
    const { least } = panelNeeds(window.component);
    return window.width - 2 < least.width || window.height - 32 < least.height;
  });
  expect(tooSmall).toEqual([]);
});

test("a part of a window always stays inside the workspace", () => {
  const rect = { x: 0, y: 0, width: 300, height: 200 };
  expect(clampRect({ ...rect, x: -5000, y: -50 }, AREA)).toMatchObject({ x: -180, y: 0 });
  expect(clampRect({ ...rect, x: 5000, y: 5000 }, AREA)).toMatchObject({ x: 1400, y: 770 });
  expect(resizeRect({ ...rect, x: 100 }, "w", 500, 0)).toMatchObject({ x: 160, width: 240 });
});

test("a window from a larger screen is completely visible, unless the user has moved it over the edge", () => {
  const rect = { x: 1100, y: 300, width: 320, height: 460 };
  const model = { panels: [{ ...panel("trade"), ...rect, z: 1 }], nextZ: 2 };
  const shownAfter = (moved: typeof rect) => {
    const stored = repairFloatModel(JSON.parse(JSON.stringify(placePanel(model, "trade", moved, AREA))));
    return stored?.panels.map((window) => shownRect(window, SMALL));
  };
  expect(shownAfter(rect)).toEqual([{ ...rect, x: 704, y: 80 }]);
  expect(shownAfter({ ...rect, x: 1400 })).toEqual([{ ...rect, x: 944 }]);
  const opened = openPanel(placePanel(model, "trade", { ...rect, x: 1400 }, AREA), "trade");
  expect(opened.panels.map((window) => shownRect(window, AREA))).toEqual([{ ...rect, x: 1160 }]);
});

test("the order ticket comes to the front if a smaller workspace moves windows over it", () => {
  const trade = { ...panel("trade"), x: 1100, y: 20, width: 320, height: 460, z: 1 };
  const model = { panels: [trade, { ...panel("news"), x: 600, y: 20, width: 480, height: 300, z: 2 }], nextZ: 3 };
  expect(fitModel(model, AREA)).toBe(model);
  expect(fitModel(model, SMALL).panels[0]).toEqual({ ...trade, z: 3 });
});

test("a panel is opened only once and comes to the front, and an additional panel gets an unused number", () => {
  let model = openPanel(openPanel({ panels: [], nextZ: 1 }, "news"), "coach");
  expect(raisePanel(model, "coach")).toBe(model);
  model = openPanel(model, "news");
  expect(model.panels.map(({ id, z }) => [id, z])).toEqual([
    ["news", 3],
    ["coach", 2],
  ]);
  expect(addNewPanel(model, "chart").id).toBe("chart-main");
  const added = addNewPanel(model, "trade", SMALL).model.panels.at(-1);
  expect(added).toMatchObject({ x: 216, y: 0, width: 380, height: 540 });
  const newChart = (...ids: string[]) => newPanel(ids, "chart");
  expect(newChart("chart-main", "chart-3")).toMatchObject({ id: "chart-4", title: "Chart 4", last: "chart-3" });
  expect(newChart("chart-2", "trade")).toMatchObject({ id: "chart-main", title: "Chart", last: "chart-2" });
});

test("only the damaged windows of a stored model are removed", () => {
  const sound = { ...panel("news"), x: 1, y: 2, width: 300, height: 200, z: 7 };
  const damaged = [
    null,
    { ...sound, id: 5 },
    { ...sound, id: "a", component: "nothing" },
    { ...sound, id: "b", x: "1" },
  ];
  expect(repairFloatModel({ panels: [...damaged, sound, sound], nextZ: 3 })).toEqual({ panels: [sound], nextZ: 8 });
  expect(repairFloatModel({ panels: [], nextZ: 3 })).toEqual({ panels: [], nextZ: 3 });
  for (const value of [null, 5, {}, { panels: {} }, { panels: damaged }]) expect(repairFloatModel(value)).toBeNull();
});

test.each([
  ["footprint", "Footprint", "Footprint Chart"],
  ["dom", "Dom", "DOM / Orderbook"],
  ["liquidityHeatmap", "Liquiditäts-Heatmap", "Orderbuch-Heatmap"],
  ["profil", "Profil Tag", null],
  ["chart", "Chart", null],
])("the panel %s with the title %s gets the new title %s", (component, title, replacement) => {
  expect(legacyTitleReplacement(component, title)).toBe(replacement);
});

test("only valid panels are read from a dock layout", () => {
  const model = { panels: { a: { id: "a", contentComponent: "chart", title: "A" }, b: { id: "b" }, c: null } };
  expect(panelsFromDockModel(model)).toEqual([{ id: "a", component: "chart", title: "A" }]);
  expect(panelsFromDockModel({ panels: { b: { id: "b" } } })).toBeNull();
});

test("workspace files get a safe name, and invalid files are rejected", () => {
  expect(workspaceFileName("Mein Layout (2)", new Date("2026-12-21T10:00Z"))).toBe("Mein-Layout-2-2026-12-21.json");
  expect(workspaceFileName("", new Date("2026-12-21T10:00Z"))).toBe("workspace-2026-12-21.json");
  for (const text of ["", "{", "[]", '{"schema":"x","config":{"a":1}}', '{"schema":"brantel-workspace","config":{}}'])
    expect(parseWorkspaceFile(text)).toBeNull();
});
