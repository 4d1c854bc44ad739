import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { runIndicator } from "../../indicators/engine/run-indicator";
import type { Candle } from "../../state/types";
import { toHeikinAshi } from "../heikin-ashi";
import { PriceChart } from "./price-chart";
import { letChartsRun, openTestChart, TEST_STYLE } from "./test-kit";

const barAt = (minute: number, close = 100 + Math.sin(minute)): Candle => {
  return { time: minute * 60, open: 100, high: 102, low: 98, close, volume: minute };
};
const barsOf = (from: number, to: number) => Array.from({ length: to - from }, (_, at) => barAt(from + at));

let chart: PriceChart;

beforeEach(letChartsRun);
afterEach(() => chart.remove());

function chartOf(kind: "candles" | "heikin-ashi", bars: Candle[]): PriceChart {
  const shape = { kind, overlay: kind === "candles" ? "off" : "realLine", timeframe: "M1", calendar: false } as const;
  chart = new PriceChart(document.body.appendChild(document.createElement("div")), shape, TEST_STYLE, 12, 80);
  chart.showQuickIndicators(["ema-20", "volume"], []);
  chart.setSeriesData(bars, 0);
  return chart;
}

/** Returns the points of every series that has points, without their colours. */
function shown() {
  const all = chart.kit.panes().flatMap((pane) => pane.getSeries());
  const points = all.map((series) => series.data().map((point) => ({ ...point, color: undefined })));
  return points.filter((list) => list.length > 0);
}

const closesOf = (bars: readonly Candle[]) => bars.map(({ time, close }) => ({ time, value: close }));
const emaOf = (bars: readonly Candle[]) => {
  const [average] = runIndicator({ defId: "ema", params: { period: 20 } }, bars).slots;
  return bars
    .slice(19)
    .map(({ time }, at) => ({ time, value: expect.closeTo(average?.output.value(19 + at) ?? 0, 9) }));
};
const volumesOf = (bars: readonly Candle[]) => bars.map(({ time, volume }) => ({ time, value: volume }));
const candlesOf = (bars: readonly Candle[]) => bars.map(({ volume: _, ...bar }) => bar);

describe.each(["candles", "heikin-ashi"] as const)("a chart of %s", (kind) => {
  const expected = (bars: Candle[]) =>
    kind === "candles"
      ? [candlesOf(bars), volumesOf(bars), emaOf(bars)]
      : [toHeikinAshi(bars, { current: null }), closesOf(bars), volumesOf(bars), emaOf(bars)];

  test.each<[string, Candle[], number]>([
    ["the last bar has changed", [...barsOf(0, 59), barAt(59, 101.5)], 59],
    ["two bars changed, and a new bar began", [...barsOf(0, 58), barAt(58, 99), barAt(59, 98), barAt(60, 101)], 58],
    ["a hole between old bars was filled", barsOf(0, 62), 40],
    ["older bars were added", barsOf(-100, 60), 0],
  ])("shows the same as after a full update when %s", (change, bars, from) => {
    const first = change.startsWith("a hole") ? barsOf(0, 60).filter((bar) => bar.time !== 45 * 60) : barsOf(0, 60);
    chartOf(kind, first);
    const write = vi.spyOn(chart.candles, "setData");
    chart.setSeriesData(bars, from);
    expect(shown()).toEqual(expected(bars));
    expect(write).toHaveBeenCalledTimes(from === 0 || change.startsWith("a hole") ? 1 : 0);
  });
});

describe("live bars", () => {
  test("a new price changes the quick indicators like a full update", () => {
    const bars = barsOf(0, 60);
    chartOf("candles", bars);
    bars[59] = barAt(59, 95);
    chart.writeNewest(bars);
    chart.updateQuickIndicators(bars);
    expect(shown()).toEqual([candlesOf(bars), volumesOf(bars), emaOf(bars)]);
  });

  test("all bars that began while nothing was drawn are added", () => {
    const bars = barsOf(0, 60);
    chartOf("candles", bars);
    bars.push(...barsOf(60, 65));
    expect(chart.writeNewest(bars)).toBe(5);
    expect(chart.candles.data()).toHaveLength(65);
    expect(chart.lastPosition()).toBe(64);
    expect(chart.writeNewest(bars)).toBe(0);
  });

  test("there are always enough empty bars after the last bar, and none between bars with a gap", () => {
    const bars = barsOf(0, 60);
    chartOf("candles", bars);
    const rewrite = vi.spyOn(chart.whitespace, "setData");
    const scale = chart.kit.timeScale();
    for (let minute = 60; minute < 180; minute++) {
      bars.push(barAt(minute));
      chart.writeNewest(bars);
      expect(scale.timeToIndex(((minute + 80) * 60) as never)).toBe(minute + 80);
    }
    expect(rewrite.mock.calls.length).toBeLessThanOrEqual(2);
    bars.push(barAt(200));
    chart.writeNewest(bars);
    expect(chart.lastPosition()).toBe(180);
  });

  test("a quick indicator that is off has no points", () => {
    chartOf("candles", barsOf(0, 60));
    chart.showQuickIndicators([], barsOf(0, 60));
    expect(shown()).toHaveLength(1);
  });
});

test("the price axis shows the newest price, even while the user looks at older bars", () => {
  const bars = barsOf(0, 60);
  chartOf("candles", bars);
  const labels = () => chart.candles.priceLines().map((line) => line.options().price);
  expect(chart.candles.options().lastValueVisible).toBe(false);
  expect(labels()).toEqual([bars[59]?.close]);
  chart.writeNewest([...bars, barAt(60, 101.25)]);
  expect(labels()).toEqual([101.25]);
});

test("the price axis doesn't get narrower for shorter prices, so the candles don't move sideways", () => {
  const measureText = (text: string) => ({ width: 6 * text.length });
  const context = new Proxy({}, { get: (_, name) => (name === "measureText" ? measureText : () => undefined) });
  vi.spyOn(HTMLCanvasElement.prototype, "getContext").mockReturnValue(context as never);
  chart = openTestChart();
  const bars = barsOf(0, 60);
  chart.setSeriesData(bars, 0);
  const drawnWidth = () => {
    // Change the height, because the chart library draws at once only when the size changes.
    for (const height of [401, 400]) chart.kit.resize(600, height, true);
    return chart.candles.priceScale().width();
  };
  const widthAt = (close: number) => {
    const { time, open } = bars[59] as Candle;
    bars[59] = { time, open, close, high: Math.max(open, close), low: Math.min(open, close), volume: 1 };
    chart.writeNewest(bars);
    return drawnWidth();
  };
  const before = widthAt(101);
  const wide = widthAt(12_345_678);
  expect(wide).toBeGreaterThan(before);
  expect(widthAt(101)).toBe(wide);
  chart.restyle({ ...TEST_STYLE, fontSize: 10 }, bars);
  expect(drawnWidth()).toBeLessThan(wide);
});

test.each([
  ["was visible before", 1000],
  ["was never visible", 0],
])("a chart that %s and is loaded behind another tab later shows its newest bars", async (_, width) => {
  chartOf("candles", []);
  chart.kit.applyOptions({ autoSize: false });
  const resize = async (to: number) => {
    chart.kit.resize(to, to / 2, true);
    await new Promise(requestAnimationFrame);
  };
  await resize(width);
  await resize(0);
  const bars = barsOf(5000, 5500);
  chart.setSeriesData(bars, 0);
  chart.fitView(bars);
  await new Promise(requestAnimationFrame);
  // The view must not be near the oldest bars, because the chart would then load more of them.
  expect(chart.view.range?.from ?? 100).toBeGreaterThan(50);
  chart.setSeriesData(barsOf(4000, 5520), 0);
  await resize(1000);
  const { from = 0, to = 0 } = chart.view.range ?? {};
  expect(from).toBeGreaterThan(1200);
  expect(to).toBeGreaterThan(1519);
});
