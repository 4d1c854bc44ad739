import { compareCharts } from "./chart-page";
import type { Row } from "./row";

export const row: Row = {
  name: "One live price, median",
  unit: "ms",
  against: "the bare chart kit",
  measure: () =>
    compareCharts(1, ({ page }) =>
      page.evaluate(async () => {
        const times = await window.bench.tickTimes(300);
        console.log("p50", times[150], "p99", times[297]);
        return times[150] as number;
      }),
    ),
};
