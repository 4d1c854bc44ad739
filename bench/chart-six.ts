import { type ChartPage, compareCharts } from "./chart-page";
import type { Row } from "./row";

const SECONDS = 5;

export const row: Row = {
  name: "Work per second for six charts at 20 prices a second",
  unit: "ms",
  against: "the bare chart kit",
  measure: () =>
    compareCharts(6, async (chart) => {
      const before = await workOf(chart);
      await chart.page.evaluate((ms) => window.bench.tickFor(ms, 20), SECONDS * 1000);
      return ((await workOf(chart)) - before) / SECONDS;
    }),
};

async function workOf({ cdp }: ChartPage): Promise<number> {
  await cdp.send("Performance.enable");
  const { metrics } = await cdp.send("Performance.getMetrics");
  return (metrics.find(({ name }) => name === "TaskDuration")?.value ?? 0) * 1000;
}
