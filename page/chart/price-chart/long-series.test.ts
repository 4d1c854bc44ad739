import { AreaSeries, CandlestickSeries, createChart, LineSeries, MismatchDirection } from "lightweight-charts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type ChartApi, kitTime } from "../kit";
import { addLongSeries } from "./long-series";
import { letChartsRun } from "./test-kit";

interface LongSeries<T> {
  setData(points: T[]): void;
  update(point: T, isOlder?: boolean): void;
  data(): readonly unknown[];
  dataByIndex(index: number, direction?: MismatchDirection): unknown;
}

let chart: ChartApi;
beforeEach(() => {
  letChartsRun();
  chart = createChart(document.body.appendChild(document.createElement("div")));
});
afterEach(() => chart.remove());

const close = (minute: number, value = 100 + Math.sin(minute)) => ({ time: kitTime(minute * 60), value });
const candle = (minute: number, value = 100 + Math.sin(minute)) => {
  return { time: kitTime(minute * 60), open: 100, high: 102, low: 98, close: value };
};
const listOf = <T>(point: (minute: number) => T, from: number, to: number) =>
  Array.from({ length: to - from }, (_, at) => point(from + at));

function expectWhole<T>(series: LongSeries<T>, point: (minute: number, value?: number) => T): void {
  series.setData(listOf(point, 0, 5000));
  // Add more points than the newest part can hold, and then change an old point.
  for (const added of listOf(point, 5000, 6500)) series.update(added);
  series.update(point(2000, 99), true);
  series.update(point(6499, 101));

  const expected = listOf(point, 0, 6500);
  expected[2000] = point(2000, 99);
  expected[6499] = point(6499, 101);
  expect(series.data()).toEqual(expected);
  const { NearestLeft, NearestRight } = MismatchDirection;
  for (const at of [10, 4999, 6499]) expect(series.dataByIndex(at)).toEqual(expected[at]);
  expect(series.dataByIndex(9999, NearestLeft)).toEqual(expected[6499]);
  expect(series.dataByIndex(-5, NearestRight)).toEqual(expected[0]);

  series.setData(expected.slice(0, 3));
  expect(series.data()).toEqual(expected.slice(0, 3));
}

test("a long series has two parts, but behaves like a single series", () => {
  expectWhole(addLongSeries(chart, CandlestickSeries, {}), candle);
  expectWhole(addLongSeries(chart, LineSeries, {}), close);
  expectWhole(addLongSeries(chart, AreaSeries, {}), close);
});

test("older points are in a series of their own, so a new price doesn't touch them", () => {
  const series = addLongSeries(chart, CandlestickSeries, {});
  series.setData(listOf(candle, 0, 5000));
  const [older, whole] = chart.panes()[0]?.getSeries() ?? [];
  expect(older?.data()).toHaveLength(4000);
  // `setCrosshairPosition` works only with a series object that the chart library has created itself.
  expect(whole).toBe(series);
});
