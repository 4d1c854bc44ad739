import { expect, test } from "vitest";
import { watermarkSize } from "./watermark";

test.each([
  ["a wide picture in a wide pane", 1000, 500, 4, 275, 68.75],
  ["a tall picture in a tall pane", 400, 1000, 0.5, 220, 440],
  ["a picture that would be too tall becomes narrower", 400, 1000, 0.2, 110, 550],
])("a watermark gets a suitable size: %s", (_, width, height, ratio, shownWidth, shownHeight) => {
  const shown = watermarkSize({ width, height }, ratio);
  expect(shown.width).toBeCloseTo(shownWidth);
  expect(shown.height).toBeCloseTo(shownHeight);
});
