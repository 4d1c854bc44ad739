import type { CandlestickData } from "lightweight-charts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Candle } from "../../state/types";
import { steadyNow } from "../../state/when";
import type { PriceChart } from "../price-chart/price-chart";
import { letChartsRun, openTestChart } from "../price-chart/test-kit";
import { LiveBars } from "./live-bars";

const MARGIN = 12;
const LOADED = 500;

const barAt = (minute: number): Candle => ({ time: minute * 60, open: 1, high: 2, low: 0.5, close: 1, volume: 1 });
const frames = (count = 9) => vi.advanceTimersByTimeAsync(count * 16);

let chart: PriceChart;
let bars: Candle[];
let live: LiveBars;
let lastInputMs: number;

beforeEach(async () => {
  vi.useFakeTimers();
  letChartsRun();
  lastInputMs = Number.NEGATIVE_INFINITY;
  chart = openTestChart({ width: 1000 });
  bars = Array.from({ length: LOADED }, (_, minute) => barAt(minute));
  live = new LiveBars({
    bars: () => bars,
    chart: () => chart,
    marginBars: () => MARGIN,
    autoScroll: () => false,
    lastInputMs: () => lastInputMs,
    meansSinceRef: { current: Number.POSITIVE_INFINITY },
    setStatus: () => {},
    barsChanged: () => {},
    priceChanged: () => {},
  });
  chart.setSeriesData(bars, 0);
  chart.fitView(bars);
  await frames();
});
afterEach(() => {
  live.stop();
  chart.remove();
  vi.useRealTimers();
});

const resize = (width: number) => chart.kit.resize(width, 400, true);

/**
 * Returns the minute of the first bar in view, the number of empty bars after the newest bar, and the width in bars.
 */
function inView() {
  const { from, to } = chart.kit.timeScale().getVisibleLogicalRange() ?? { from: Number.NaN, to: Number.NaN };
  const at = (position: number) => (bars[Math.round(position)]?.time ?? Number.NaN) / 60;
  return { first: at(from), room: Math.round(to) - (bars.length - 1), width: Math.round(to - from) };
}

async function begin(minute: number) {
  live.append(barAt(minute));
  await frames();
}

async function leaveRoom(room: number) {
  const last = bars.length - 1;
  chart.view.moveTo({ from: last - 200, to: last + room });
  await frames();
}

test("new bars first fill the empty space at the right edge, then the view moves with them", async () => {
  expect(inView().room).toBeGreaterThan(MARGIN + 20);
  await leaveRoom(MARGIN + 2);
  const rooms: number[] = [];
  for (let minute = LOADED; minute < LOADED + 5; minute++) {
    await begin(minute);
    rooms.push(inView().room - MARGIN);
  }
  expect(rooms).toEqual([1, 0, 0, 0, 0]);
});

test.each([
  ["a weekend", 2 * 1440],
  ["the daily break of an index", 60],
  ["two minutes", 2],
])("the newest bar stays at its place in the view after %s without bars", async (_, minutes) => {
  await leaveRoom(MARGIN);
  const before = inView();
  await begin(LOADED + minutes);
  await begin(LOADED + 1 + minutes);
  expect(inView()).toEqual({ ...before, first: before.first + 2 });
});

test("the view also follows when the bars of a whole night are added at once, and when they fill a gap", async () => {
  await begin(LOADED + 480);
  live.noteMeansFrom((LOADED - 1) * 60);
  live.renew(
    Array.from({ length: 500 }, (_, at) => barAt(LOADED - 19 + at)),
    Number.POSITIVE_INFINITY,
  );
  await frames();
  expect(bars).toHaveLength(LOADED + 481);
  expect(inView().room).toBeGreaterThanOrEqual(MARGIN);
});

test("after a bar was removed that had begun by a wrong clock, the newest bar is at its place in the view", async () => {
  await leaveRoom(MARGIN);
  const before = inView();
  await begin(LOADED + 4 * 1440);
  live.renew([barAt(LOADED - 1), barAt(LOADED), barAt(LOADED + 1)], barAt(LOADED + 1).time);
  await frames();
  expect(bars).toHaveLength(LOADED + 2);
  expect(inView()).toEqual({ ...before, first: before.first + 2 });
});

test("old candles that the user looks at stay in view while bars are added before or after them", async () => {
  chart.view.moveTo({ from: 100, to: 300 });
  await frames();
  await begin(LOADED + 60);
  expect(inView()).toMatchObject({ first: 100, width: 200 });
  bars = [...Array.from({ length: 1000 }, (_, at) => barAt(at - 1000)), ...bars];
  live.write(bars, 0);
  await frames();
  expect(inView()).toMatchObject({ first: 100, width: 200 });
});

/** Shows `room` empty bars after the newest one, and calls `action` while the chart library draws this. */
async function duringDraw(room: number, action: () => void) {
  const last = bars.length - 1;
  const stop = chart.onVisibleRangeChange(() => {
    stop();
    action();
  });
  chart.view.moveTo({ from: last - 200, to: last + room });
  await frames(1);
}

test("the view stays the same when a bar after a gap is written right after a frame was drawn", async () => {
  await duringDraw(MARGIN + 50, () =>
    queueMicrotask(() => {
      bars.push(barAt(LOADED + 4 * 1440));
      live.write(bars, LOADED);
    }),
  );
  await frames();
  expect(inView()).toEqual({ first: LOADED - 201, room: MARGIN + 49, width: 250 + MARGIN });
});

test("a zoom that was set during a frame isn't lost when a new bar begins before the next frame", async () => {
  const last = LOADED - 1;
  await duringDraw(MARGIN, () => chart.view.moveTo({ from: last - 100, to: last + MARGIN }));
  await begin(LOADED);
  expect(inView()).toEqual({ first: LOADED - 100, room: MARGIN, width: 100 + MARGIN });
});

test("after a press on the chart, the view stays still for a while, and then catches up with the next bar", async () => {
  await leaveRoom(MARGIN);
  lastInputMs = steadyNow();
  await begin(LOADED);
  expect(inView().room).toBe(MARGIN - 1);
  await vi.advanceTimersByTimeAsync(60_000);
  await begin(LOADED + 1);
  expect(inView().room).toBe(MARGIN);
});

test("a narrower chart shows its newest candles, and its old candles again when it is widened", async () => {
  const before = inView();
  resize(700);
  resize(400);
  await frames();
  expect(inView().width / before.width).toBeCloseTo(0.4, 1);
  expect(inView().room).toBeLessThan(inView().width * 0.4);
  expect(inView().room).toBeGreaterThanOrEqual(MARGIN);
  resize(1000);
  await frames();
  expect(Math.abs(inView().room - before.room)).toBeLessThan(2);
});

test("a visible price move is drawn at once, and a move of less than a pixel a little later", async () => {
  const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
  const drawn = () => (chart.candles.dataByIndex(LOADED - 1) as CandlestickData).close;
  const price = (close: number) => live.replaceNewest({ ...barAt(LOADED - 1), close });
  await pass(1000);
  // After 30 seconds without a touch, prices are drawn less often. On a slow computer, this file takes longer.
  window.dispatchEvent(new Event("pointermove"));
  price(1.5);
  await pass(0);
  expect(drawn()).toBe(1.5);
  price(1.5001);
  await pass(250);
  expect(drawn()).toBe(1.5);
  price(1.2);
  await pass(0);
  expect(drawn()).toBe(1.2);
  price(1.2001);
  await pass(350);
  expect(drawn()).toBe(1.2001);
});
