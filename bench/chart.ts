import { type ChartPage, compareCharts, heapOf, priceTimes, type Size } from "./chart-page";
import type { Row } from "./row";

interface Figures {
  /** Ascending. */
  ticks: number[];
  wheel: number;
  heapBefore: number;
  heapAfter: number;
}

/** A chart opens only once in a page, and whatever else the machine does only ever adds time. */
const FIRST_CHARTS = 4;

let measured: ReturnType<typeof compareCharts<Figures>> | undefined;

const rowOf = (name: string, figure: (figures: Figures) => number): Row => ({
  name,
  unit: "ms",
  against: "the bare chart kit",
  async measure() {
    measured ??= compareCharts(0, followChart);
    const { value, baseline } = await measured;
    return { value: figure(value), baseline: figure(baseline) };
  },
});

const firstChart: Row = {
  name: "First chart, from click to candles",
  unit: "ms",
  against: "the bare chart kit",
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

/** How long the candles take after the click that opens a chart. */
const openChart = ({ page }: ChartPage, bareSize: Size | null): Promise<number> =>
  page.evaluate(
    (size) =>
      window.bench.untilCandles(() =>
        size ? window.bench.showBare(size) : window.dispatchEvent(new Event("brantel:new-chart")),
      ),
    bareSize,
  );

/** The life of one chart after that click. */
async function followChart(chartPage: ChartPage, bareSize: Size | null): Promise<Figures> {
  const { page, cdp } = chartPage;
  await openChart(chartPage, bareSize);
  await page.waitForTimeout(500);
  const ticks = await priceTimes(chartPage, 101);
  // Half a millisecond more or less is the machine's: the best of some rounds tells the chart's part.
  const rounds: number[] = [];
  for (let round = 0; round < 5; round++)
    rounds.push((await page.evaluate(() => window.bench.wheelTimes(101)))[50] ?? 0);
  const wheel = Math.min(...rounds);
  const heapBefore = await heapOf(page, cdp);
  // The kit's own memory is no question of ours.
  if (!bareSize) await page.evaluate(() => window.bench.passHour());
  return { ticks, wheel, heapBefore, heapAfter: await heapOf(page, cdp) };
}
