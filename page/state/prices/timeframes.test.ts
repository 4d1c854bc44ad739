/*
 * Checks how moments map to bars: the bar that contains a time, the bar that runs now, and the
 * empty bars after the last one. Many cases sit on an edge, such as the last hour of a week or the
 * change of a year.
 */
import { expect, test } from "vitest";
import { barBucket, currentBarStart, futureTimePoints } from "./timeframes";

const s = (iso: string) => Date.parse(`${iso}Z`) / 1000;

test.each([
  ["W1", "2026-12-20T23:00", "2026-12-14T00:00", "2026-12-21T00:00"],
  ["W1", "2026-12-21T00:00", "2026-12-21T00:00", "2026-12-28T00:00"],
  ["MN", "2026-12-15T12:00", "2026-12-01T00:00", "2027-01-01T00:00"],
  ["H4", "2026-12-15T05:59", "2026-12-15T04:00", "2026-12-15T08:00"],
])("the %s bar that contains %s", (timeframe, at, from, to) => {
  expect(barBucket(timeframe, s(at) * 1000)).toEqual({ time: s(from), nextTime: s(to) });
});

// The time must be above 0, and H2 isn't a known timeframe. 8.64e15 is the last millisecond that a
// `Date` can hold, so its month has no valid end.
test.each([
  ["H1", 0],
  ["H2", 1e12],
  ["D1", Number.NaN],
  ["MN", 8.64e15],
])("there is no %s bar for the time %s", (timeframe, ms) => {
  expect(barBucket(timeframe, ms)).toBeNull();
});

test.each([
  ["H4", "2026-12-15T08:00", "2026-12-15T15:59", "2026-12-15T12:00"],
  ["H4", "2026-12-15T08:00", "2026-12-15T11:59", null],
  // This broker's day begins at 22:00 UTC, so the next daily bar must begin at 22:00, too.
  ["D1", "2026-12-14T22:00", "2026-12-16T23:00", "2026-12-16T22:00"],
  ["MN", "2026-03-01T00:00", "2026-05-10T00:00", "2026-05-01T00:00"],
  ["MN", "2026-03-01T00:00", "2026-03-31T00:00", null],
])("the %s bar that runs after the bar of %s, at %s", (timeframe, last, now, start) => {
  expect(currentBarStart(s(last), timeframe, s(now))).toBe(start && s(start));
});

test("empty future bars are limited in number and follow the calendar, and there are none after an invalid time", () => {
  expect(futureTimePoints(1000, 3600, 1000)).toHaveLength(500);
  expect(futureTimePoints(1000, 3600, 10)).toHaveLength(80);
  expect(futureTimePoints(1000, 3600, Number.NaN)[199]).toEqual({ time: 1000 + 200 * 3600 });
  // 20 December 2026 is a Sunday, so no weekly bar starts there.
  expect(futureTimePoints(s("2026-12-20T00:00"), 604_800, 200, "W1")).toEqual([]);
  // Two real months lead to 1 February. Two steps of 2,592,000 seconds would end on 30 January.
  expect(futureTimePoints(s("2026-12-01T00:00"), 2_592_000, 80, "MN")[1]).toEqual({ time: s("2027-02-01T00:00") });
});
