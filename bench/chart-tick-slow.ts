import { compareCharts } from "./chart-page";
import type { Row } from "./row";

export const row: Row = {
  name: "One live price on 50,000 bars, slowest of 100",
  unit: "ms",
  against: "the bare chart kit",
  measure: () =>
    compareCharts(1, async ({ page }) => (await page.evaluate(() => window.bench.tickTimes(200)))[197] ?? 0),
};
