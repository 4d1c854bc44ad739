import { type ChartPage, compareCharts } from "./chart-page";
import type { Row } from "./row";

export const row: Row = {
  name: "Script memory after an hour of prices",
  unit: "MB",
  against: "the same page before it",
  async measure() {
    let baseline = 0;
    const { value } = await compareCharts(1, async (chart) => {
      const before = await heapOf(chart);
      baseline ||= before;
      await chart.page.evaluate(() => window.bench.passHour());
      return heapOf(chart);
    });
    return { value, baseline };
  },
};

async function heapOf({ cdp }: ChartPage): Promise<number> {
  await cdp.send("HeapProfiler.collectGarbage");
  return (await cdp.send("Runtime.getHeapUsage")).usedSize / 1e6;
}
