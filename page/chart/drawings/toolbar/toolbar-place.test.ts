import { expect, test } from "vitest";
import type { DrawingType } from "../drawing";
import { isInSight, toolbarPlace } from "./toolbar-place";

const pane = { width: 1000, height: 600 };
const own = { width: 226, height: 30 };

test.each<[string, DrawingType, [number, number, number, number], [number, number]]>([
  ["above the drawing", "trendline", [400, 100, 100, 50], [337, 26]],
  ["below the drawing if there is no room above", "trendline", [400, 60, 100, 50], [337, 154]],
  ["inside the pane, even if the drawing fills it", "rectangle", [900, 0, 300, 600], [766, 562]],
  ["near the middle of a horizontal line", "horizontal", [0, 300, 1000, 2], [437, 226]],
])("the place of the toolbar: %s", (_, type, [x, y, w, h], [left, top]) => {
  expect(toolbarPlace({ x, y, w, h }, type, pane, own)).toEqual({ left, top });
});

test("a drawing out of view has no toolbar, unless it is extended into the view", () => {
  const drawing = { id: "d", panelId: "p", symbol: "S", color: "#ffffff", createdAt: 1 };
  const left = { x: -300, y: 100, w: 200, h: 50 };
  expect(isInSight(left, { ...drawing, type: "trendline" }, pane)).toBe(false);
  expect(isInSight(left, { ...drawing, type: "trendline", extendRight: true }, pane)).toBe(true);
  expect(isInSight({ ...left, w: 301 }, { ...drawing, type: "trendline" }, pane)).toBe(true);
});
