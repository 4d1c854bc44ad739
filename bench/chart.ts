import { type ChartPage, compareCharts, heapOf, type Size } from "./chart-page";
import type { Row } from "./row";

interface Figures {
  first: number;
  /** Ascending. */
  ticks: number[];
  wheel: number;
  heapBefore: number;
  heapAfter: number;
}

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
  rowOf("First chart, from click to candles", ({ first }) => first),
  rowOf("One live price on 50,000 bars, median", ({ ticks }) => ticks[50] ?? 0),
  rowOf("One live price on 50,000 bars, 99th percentile", ({ ticks }) => ticks[99] ?? 0),
  rowOf("A frame while a chart is moved and zoomed", ({ wheel }) => wheel),
  memory,
];

/** The life of one chart, from the click that opens it. */
async function followChart({ page, cdp }: ChartPage, bareSize: Size | null): Promise<Figures> {
  const first = await page.evaluate(
    (size) =>
      window.bench.untilCandles(() =>
        size ? window.bench.showBare(size) : window.dispatchEvent(new Event("brantel:new-chart")),
      ),
    bareSize,
  );
  await page.waitForTimeout(500);
  const ticks = await page.evaluate(() => window.bench.tickTimes(101));
  // Half a millisecond more or less is the machine's: the best of some rounds tells the chart's part.
  const rounds: number[] = [];
  for (let round = 0; round < 5; round++)
    rounds.push((await page.evaluate(() => window.bench.wheelTimes(101)))[50] ?? 0);
  const wheel = Math.min(...rounds);
  const heapBefore = await heapOf(page, cdp);
  // The kit's own memory is no question of ours.
  if (!bareSize) await page.evaluate(() => window.bench.passHour());
  return { first, ticks, wheel, heapBefore, heapAfter: await heapOf(page, cdp) };
}
