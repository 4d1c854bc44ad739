import { type ChartPage, compareCharts, heapOf, priceTimes, type Size } from "./chart-page";
import type { Row } from "./row";

interface Figures {
  /** The time for each price in ms, in ascending order. */
  ticks: number[];
  wheel: number;
  heapBefore: number;
  heapAfter: number;
}

/**
 * How often the first chart is measured, each time on a new page. The fastest result counts, because other programs can
 * only add time.
 */
const FIRST_CHARTS = 4;

let measured: ReturnType<typeof compareCharts<Figures>> | undefined;

const rowOf = (name: string, figure: (figures: Figures) => number): Row => ({
  name,
  unit: "ms",
  against: "the chart library alone",
  async measure() {
    measured ??= compareCharts(0, followChart);
    const { value, baseline } = await measured;
    return { value: figure(value), baseline: figure(baseline) };
  },
});

const firstChart: Row = {
  name: "First chart, from click to candles",
  unit: "ms",
  against: "the chart library alone",
  async measure() {
    const firsts = { value: Number.POSITIVE_INFINITY, baseline: Number.POSITIVE_INFINITY };
    for (let round = 0; round < FIRST_CHARTS; round++) {
      const { value, baseline } = await compareCharts(0, openChart);
      firsts.value = Math.min(firsts.value, value);
      firsts.baseline = Math.min(firsts.baseline, baseline);
    }
    return firsts;
  },
};

const memory: Row = {
  name: "Script memory after an hour of prices",
  unit: "MB",
  against: "the same page before it",
  async measure() {
    measured ??= compareCharts(0, followChart);
    const { heapBefore, heapAfter } = (await measured).value;
    return { value: heapAfter, baseline: heapBefore };
  },
};

export const row = [
  firstChart,
  rowOf("One live price on 50,000 bars, median", ({ ticks }) => ticks[50] ?? 0),
  rowOf("One live price on 50,000 bars, 99th percentile", ({ ticks }) => ticks[99] ?? 0),
  rowOf("A frame while a chart is moved and zoomed", ({ wheel }) => wheel),
  memory,
];

/** Opens a chart. Returns the time in ms from the click until the candles are drawn. */
const openChart = ({ page }: ChartPage, bareSize: Size | null): Promise<number> =>
  page.evaluate(
    (size) =>
      window.bench.untilCandles(() =>
        size ? window.bench.showBare(size) : window.dispatchEvent(new Event("brantel:new-chart")),
      ),
    bareSize,
  );

/** Opens a chart, and then measures its prices, its movement and its memory. */
async function followChart(chartPage: ChartPage, bareSize: Size | null): Promise<Figures> {
  const { page, cdp } = chartPage;
  await openChart(chartPage, bareSize);
  await page.waitForTimeout(500);
  const ticks = await priceTimes(chartPage, 101);
  // Take the best of several rounds, because other programs can easily add half a millisecond.
  const rounds: number[] = [];
  for (let round = 0; round < 5; round++)
    rounds.push((await page.evaluate(() => window.bench.wheelTimes(80)))[40] ?? 0);
  const wheel = Math.min(...rounds);
  const heapBefore = await heapOf(page, cdp);
  // Simulate an hour of prices only in the terminal, because the memory of the chart library alone isn't reported.
  if (!bareSize) await page.evaluate(() => window.bench.passHour());
  return { ticks, wheel, heapBefore, heapAfter: await heapOf(page, cdp) };
}
