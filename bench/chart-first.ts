import { compareCharts } from "./chart-page";
import type { Row } from "./row";

export const row: Row = {
  name: "First chart, from click to candles",
  unit: "ms",
  against: "the bare chart kit",
  measure: () =>
    compareCharts(0, ({ page }, box) =>
      page.evaluate((size) => {
        const { bench } = window;
        return bench.untilCandles(() =>
          size ? bench.showBare(size) : window.dispatchEvent(new Event("brantel:new-chart")),
        );
      }, box),
    ),
};
