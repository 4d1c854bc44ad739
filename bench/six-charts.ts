import { type ChartPage, compareCharts } from "./chart-page";
import type { Row } from "./row";

const SECONDS = 4;

interface Figures {
  /** The work of the page's main thread per second, in ms. */
  work: number;
  /** The mean time between two frames, in ms. */
  frame: number;
}

let measured: ReturnType<typeof compareCharts<Figures>> | undefined;

const rowOf = (name: string, figure: keyof Figures): Row => ({
  name,
  unit: "ms",
  against: "the chart library alone",
  async measure() {
    measured ??= compareCharts(6, followPrices);
    const { value, baseline } = await measured;
    return { value: value[figure], baseline: baseline[figure] };
  },
});

export const row = [
  rowOf("Work per second for six charts at 20 prices a second", "work"),
  rowOf("Time between frames meanwhile", "frame"),
];

async function followPrices({ page, cdp }: ChartPage): Promise<Figures> {
  await cdp.send("Performance.enable");
  const work = async () => {
    const { metrics } = await cdp.send("Performance.getMetrics");
    return (metrics.find(({ name }) => name === "TaskDuration")?.value ?? 0) * 1000;
  };
  const before = await work();
  const frame = await page.evaluate((ms) => window.bench.tickFor(ms, 20), SECONDS * 1000);
  return { work: ((await work()) - before) / SECONDS, frame };
}
