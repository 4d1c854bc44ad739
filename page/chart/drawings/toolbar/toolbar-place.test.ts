import { expect, test } from "vitest";
import type { DrawingType } from "../drawing";
import { toolbarPlace } from "./toolbar-place";

const pane = { width: 1000, height: 600 };
const own = { width: 226, height: 30 };

test.each<[string, DrawingType, [number, number, number, number], [number, number]]>([
  ["above the drawing", "trendline", [400, 100, 100, 50], [337, 26]],
  ["below it where there is no room above", "trendline", [400, 60, 100, 50], [337, 154]],
  ["inside the pane beside a drawing that fills it", "rectangle", [900, 0, 300, 600], [766, 562]],
  ["near the middle of a level", "horizontal", [0, 300, 1000, 2], [437, 226]],
])("a toolbar stands %s", (_, type, [x, y, w, h], [left, top]) => {
  expect(toolbarPlace({ x, y, w, h }, type, pane, own)).toEqual({ left, top });
});
