import { expect, test } from "vitest";
import { pixelToPoint, pointToPixel, shiftPoint } from "./place-drawing";
import { chartOf } from "./test-chart";
import { timeToX } from "./time-to-x";

const HOUR = 3600;
/** The times of hourly bars: ten before a weekend, and ten after it. */
const TIMES = Array.from({ length: 20 }, (_, at) => (at < 10 ? at : at + 48) * HOUR);
const context = chartOf(TIMES);
const scale = context.chart.timeScale();

test.each([
  ["the time of a bar", 3 * HOUR, 35],
  ["between two bars", 3.25 * HOUR, 37.5],
  ["on the weekend", 9 * HOUR + 24.5 * HOUR, 100],
  ["half a bar after the last bar", 67.5 * HOUR, 200],
  ["a year after the last bar", 9999 * HOUR, 5195],
  ["before the first bar", -50 * HOUR, 5],
])("the x coordinate of a time: %s", (_, time, x) => {
  expect(timeToX(scale, time)).toBeCloseTo(x, 6);
});

test.each([-300, 35, 185, 900, 12_005])("a point that is drawn at %i px is shown at the same place", (x) => {
  const point = pixelToPoint(context, { x, y: 120 });
  const found = point && pointToPixel(context, point);
  expect(found?.x).toBeCloseTo(Math.floor(x / 10) * 10 + 5, 1);
  expect(found?.y).toBe(120);
});

test("a line that begins before the first loaded bar keeps its slope when older bars are loaded", () => {
  const hours = (from: number) => Array.from({ length: 100 - from }, (_, at) => (from + at) * HOUR);
  const slope = (times: number[]) => {
    const [a, b] = [10, 90].map((hour) => pointToPixel(chartOf(times), { time: hour * HOUR, price: hour }));
    return ((b?.y ?? 0) - (a?.y ?? 0)) / ((b?.x ?? 0) - (a?.x ?? 0));
  };
  expect(slope(hours(60))).toBeCloseTo(slope(hours(0)), 9);
});

test("a shape keeps its width in bars when it is moved over a weekend", () => {
  const [from, to] = [7, 9].map((at) => ({ time: (TIMES[at] ?? 0) as number, price: 500 }));
  const moved = [from, to].map((point) => point && shiftPoint(context, point, 2, -10));
  expect(moved).toEqual([
    { time: TIMES[9], price: 490 },
    { time: TIMES[11], price: 490 },
  ]);
});
