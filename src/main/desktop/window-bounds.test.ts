import { expect, test } from "vitest";
import { initialBounds, needsMaximum } from "./window-bounds";

test.each([
  [
    { x: 0, y: 0, width: 1920, height: 1040 },
    { x: 220, y: 70, width: 1480, height: 900, minWidth: 1024, minHeight: 600 },
  ],
  [
    { x: 0, y: 0, width: 1366, height: 728 },
    { x: 0, y: 0, width: 1366, height: 728, minWidth: 1024, minHeight: 600 },
  ],
  [
    { x: 0, y: 0, width: 800, height: 560 },
    { x: 0, y: 0, width: 800, height: 560, minWidth: 800, minHeight: 560 },
  ],
  [
    { x: -1481, y: 5, width: 1481, height: 900 },
    { x: -1480, y: 5, width: 1480, height: 900, minWidth: 1024, minHeight: 600 },
  ],
])("a window in the work area %o", (area, bounds) => {
  expect(initialBounds(area, true)).toEqual({ ...bounds, maxWidth: area.width, maxHeight: area.height });
  expect(initialBounds(area, false)).toEqual(bounds);
});

test("only Linux needs a maximum size for a maximized window", () => {
  expect((["win32", "darwin", "linux"] as const).map((platform) => needsMaximum(platform))).toEqual([
    false,
    false,
    true,
  ]);
});

test("without a work area, there is no maximum size", () => {
  expect(initialBounds(null)).toEqual({ width: 1480, height: 900, minWidth: 1024, minHeight: 600 });
});
