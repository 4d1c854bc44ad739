import { compareCharts } from "./chart-page";
import type { Row } from "./row";

export const row: Row = {
  name: "A frame while a chart is moved and zoomed",
  unit: "ms",
  against: "the bare chart kit",
  measure: () =>
    compareCharts(1, async ({ page }) => (await page.evaluate(() => window.bench.wheelTimes(201)))[100] ?? 0),
};
