import { compareCharts } from "./chart-page";
import type { Row } from "./row";

export const row: Row = {
  name: "Time between frames meanwhile",
  unit: "ms",
  against: "the bare chart kit",
  measure: () => compareCharts(6, ({ page }) => page.evaluate(() => window.bench.tickFor(5000, 20))),
};
