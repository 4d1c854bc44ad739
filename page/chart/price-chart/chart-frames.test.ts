import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Candle } from "../../state/types";
import { ChartFrames } from "./chart-frames";
import type { PriceChart } from "./price-chart";
import { letChartsRun, openTestChart } from "./test-kit";
import { visibleBars } from "./visible-bars";

const barAt = (minute: number): Candle => ({ time: minute * 60, open: 1, high: 2, low: 1, close: 1, volume: 1 });
const bars = Array.from({ length: 100 }, (_, minute) => barAt(minute));
const frame = () => vi.advanceTimersByTimeAsync(17);

let chart: PriceChart;

beforeEach(() => {
  vi.useFakeTimers();
  letChartsRun();
  chart = openTestChart();
  chart.setSeriesData(bars, 0);
});
afterEach(() => {
  chart.remove();
  vi.useRealTimers();
});

test("listeners are called once in each frame in which a visible chart has changed, and never otherwise", async () => {
  const frames = new ChartFrames();
  frames.follow(chart.kit);
  const listener = vi.fn();
  const calls = async (change: () => void) => {
    listener.mockClear();
    change();
    await frame();
    return listener.mock.calls.length;
  };
  let end = () => {};
  expect(await calls(() => (end = frames.onFrame(listener)))).toBe(1);
  await frame();
  expect(await calls(() => {})).toBe(0);
  const moveAll = () => {
    for (let bar = 1; bar < 5; bar++) chart.view.moveTo({ from: bar, to: bar + 40 });
    chart.writeNewest([...bars.slice(0, -1), { ...barAt(99), close: 2 }]);
    frames.requestFrame();
    frames.requestFrame();
  };
  expect(await calls(moveAll)).toBe(1);
  const element = chart.kit.chartElement();
  element.remove();
  expect(await calls(moveAll)).toBe(0);
  document.body.append(element);
  expect(await calls(moveAll)).toBe(1);
  end();
  expect(await calls(moveAll)).toBe(0);
});

test.each([
  [40, 50, { from: 10, to: 20 }],
  [10, 50, { from: 0, to: 20 }],
  [90, 120, { from: 60, to: 69 }],
  [5, 20, null],
])("with positions %i to %i in view, a list that begins at position 30 has %j in view", async (from, to, inView) => {
  await frame();
  chart.view.moveTo({ from, to });
  await frame();
  expect(visibleBars(chart.kit, bars.slice(30))).toEqual(inView);
});
