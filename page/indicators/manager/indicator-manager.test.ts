import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ChartFrames } from "../../chart/price-chart/chart-frames";
import type { PriceChart } from "../../chart/price-chart/price-chart";
import { letChartsRun, openTestChart } from "../../chart/price-chart/test-kit";
import { BarNeeds } from "../../feeds/chart-data/bar-needs";
import type { Candle } from "../../state/types";
import type { IndicatorInstance } from "../indicator-store";
import { IndicatorManager } from "./indicator-manager";

const bars = Array.from({ length: 300 }, (_, at): Candle => {
  const close = 100 + 10 * Math.sin(at / 9);
  return { time: (at + 1) * 60, open: close, high: close + 1, low: close - 1, close, volume: 5 };
});
const make = (defId: string, params = {}): IndicatorInstance => ({ id: defId, defId, params, colors: {}, widths: {} });
const frame = () => vi.advanceTimersByTimeAsync(40);

let chart: PriceChart;
let manager: IndicatorManager;

beforeEach(async () => {
  vi.useFakeTimers();
  letChartsRun();
  chart = openTestChart();
  chart.setSeriesData(bars, 0);
  chart.fitView(bars);
  await frame();
  manager = new IndicatorManager(chart.kit, chart.candles, () => "whole");
});
afterEach(() => {
  chart.remove();
  vi.useRealTimers();
});

test("indicators get panes, share one, change panes and are removed, while the same candles stay in view", async () => {
  const paneCount = async (...instances: IndicatorInstance[]) => {
    manager.sync(instances, bars);
    await frame();
    return chart.kit.panes().length;
  };
  const { range } = chart.view;
  const shared = { fenster: "gemeinsam" };
  const overlays = [make("ichimoku"), make("pivots")];
  expect(await paneCount(...overlays)).toBe(1);
  expect(await paneCount(...overlays, make("rsi"), make("atr"))).toBe(3);
  expect(await paneCount(make("rsi", shared), make("atr"), make("mfi", shared))).toBe(3);
  expect(await paneCount(make("rsi", shared), make("mfi"))).toBe(3);
  expect(await paneCount(make("mfi"))).toBe(2);
  expect(chart.view.range).toEqual(range);
  manager.dispose();
  await frame();
  expect(chart.kit.panes()).toHaveLength(1);
});

test("a pane that the user has resized keeps its relative height on the next chart", async () => {
  manager.sync([make("rsi")], bars);
  chart.kit.panes()[1]?.setStretchFactor(2);
  manager.leave();
  const next = openTestChart({ timeframe: "H1" });
  new IndicatorManager(next.kit, next.candles, () => "whole").sync([make("rsi")], []);
  const [candles, pane] = next.kit.panes().map((of) => of.getStretchFactor());
  expect(pane).toBe(candles);
  next.remove();
});

test("all panes keep their heights on the next chart after the user has resized one", async () => {
  const list = ["rsi", "macd", "atr", "cci"].map((defId) => ({ ...make(defId), id: `${defId} beside a resized pane` }));
  const sharesOn = ({ kit }: PriceChart) => {
    const [candles = 0, ...panes] = kit.panes().map((pane) => pane.getStretchFactor());
    return panes.map((factor) => Number((factor / candles).toFixed(3)));
  };
  manager.sync(list, bars);
  const [candles, first] = chart.kit.panes();
  // Move the border between the candles and the first pane up, as the pointer does.
  candles?.setStretchFactor(0.8 * candles.getStretchFactor());
  first?.setStretchFactor(2 * first.getStretchFactor());
  const before = sharesOn(chart);
  manager.leave();
  const next = openTestChart({ timeframe: "H1" });
  new IndicatorManager(next.kit, next.candles, () => "whole").sync(list, []);
  expect(sharesOn(next)).toEqual(before);
  next.remove();
});

test("the axis of a pane follows the newest bar at once", async () => {
  const live = bars.map((bar) => ({ ...bar }));
  manager.sync([make("momentum")], live);
  await frame();
  const top = () => chart.kit.panes()[1]?.getSeries()[0]?.priceScale().getVisibleRange()?.to ?? 0;
  const before = top();
  const newest = live.at(-1) as Candle;
  newest.close += 500;
  chart.writeNewest(live);
  await frame();
  expect(top()).toBeGreaterThan(before + 400);
});

test("a new bar and its indicator values are drawn together", async () => {
  const live = bars.slice();
  const instances = [make("sma"), make("pivots"), make("obv"), make("rsi", { fenster: "gemeinsam" })];
  manager.sync(instances, live);
  chart.showQuickIndicators([], live);
  const drawings = vi.fn();
  const frames = new ChartFrames();
  frames.follow(chart.kit);
  frames.onFrame(drawings);
  await frame();
  // The first price sets the minimum width of the price axis, which draws the chart once more.
  chart.writeNewest(live);
  await frame();
  const newestVolume = () => chart.kit.panes()[1]?.getSeries()[0]?.data().at(-1);
  for (let minute = 1; minute < 4; minute++) {
    drawings.mockClear();
    const { time, close } = live.at(-1) as Candle;
    live.push({ time: time + 60, open: close, high: close + 2, low: close, close: close + 1, volume: 1000 });
    const before = newestVolume() as { value: number };
    chart.writeNewest(live);
    expect(newestVolume()).toMatchObject({ time: time + 60, value: before.value + 1000 });
    await frame();
    // The panel calls `sync` only after it has rendered the new bar.
    chart.showQuickIndicators([], live);
    manager.sync(instances, live);
    await frame();
    expect(drawings).toHaveBeenCalledOnce();
  }
});

test("an error in one indicator doesn't stop the others from being drawn", async () => {
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  const broken = { ...make("rsi"), params: null } as unknown as IndicatorInstance;
  manager.sync([broken, make("atr")], bars);
  await frame();
  const [, atr] = chart.kit.panes();
  expect(atr?.getSeries()[0]?.priceScale().getVisibleRange()?.to).toBeGreaterThan(1);
  expect(error).toHaveBeenCalledOnce();
});

test("the chart loads the bars of every indicator, also if another one has the same label", () => {
  const needs = new BarNeeds({ current: bars });
  const other = new IndicatorManager(chart.kit, chart.candles, needs.need);
  const long = { ...make("rsi", { maLength: 200 }), id: "long" };
  other.sync([long, make("rsi")], bars);
  expect(needs.wanted).toBeGreaterThan(0);
  other.sync([make("rsi")], bars);
  expect(needs.wanted).toBe(0);
});

test("a long history is calculated in steps, and the old values stay visible until then", async () => {
  const instances = [make("atr"), make("obv"), make("momentum")];
  const hits = () =>
    [1, 2, 3].map((pane) => Array.from({ length: 150 }, (_, y) => manager.hitAt(pane, 300, y)?.wert).find(Boolean));
  let now = 0;
  vi.spyOn(performance, "now").mockImplementation(() => {
    now += 20;
    return now;
  });
  manager.sync(instances, bars.slice(50));
  expect(chart.kit.panes()).toHaveLength(4);
  await frame();
  const before = hits();
  expect(before).toEqual([expect.any(String), expect.any(String), expect.any(String)]);
  // Older bars were added in front. They change the OBV, but only after the OBV was calculated again.
  manager.sync(instances, bars);
  expect(hits()).toEqual(before);
  await frame();
  expect(hits()[1]).not.toBe(before[1]);
});

test("panes have equal heights and the order of the list, and grow when others are removed", async () => {
  const ids = ["rsi", "macd", "atr", "cci", "mfi"];
  const all = ids.map((defId) => ({ ...make(defId), id: `${defId} of equal height` }));
  const [rsi, ...others] = all.slice(0, 3) as [IndicatorInstance, ...IndicatorInstance[]];
  const shares = (...instances: IndicatorInstance[]) => {
    manager.sync(instances, bars);
    const [candles = 0, ...panes] = chart.kit.panes().map((pane) => pane.getStretchFactor());
    return panes.map((factor) => Number((factor / candles).toFixed(3)));
  };
  expect(shares(...all)).toEqual([0.2, 0.2, 0.2, 0.2, 0.2]);
  expect(shares(...others.slice(1))).toEqual([0.3]);
  const alone = { ...others[1], params: { fenster: "gemeinsam" } } as IndicatorInstance;
  expect(shares(alone)).toEqual([0.3]);
  shares(rsi, ...others);
  const [candles, first] = chart.kit.panes();
  first?.setStretchFactor((candles?.getStretchFactor() ?? 0) / 2);
  expect(shares(...others)).toEqual([0.3, 0.3]);
  // The RSI was added last, but its pane is the first one, as in the list.
  expect(shares(rsi, ...others)).toEqual([0.5, 0.3, 0.3]);
  expect(shares(rsi, ...all.slice(1, 4))).toEqual([0.5, 0.3, 0.3, 0.3]);
});
