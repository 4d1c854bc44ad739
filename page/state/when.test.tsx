import { act, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { formatTimeOfDay } from "../texts/times";
import { useToday } from "./use-now";
import { ForeignClock } from "./when";

const START = Date.UTC(2026, 0, 5, 12);
const MINUTE = 60_000;

beforeEach(() => void vi.useFakeTimers({ now: START }));
afterEach(() => void vi.useRealTimers());

test("a time that is yesterday's by now names its day, though nothing else has changed", () => {
  vi.setSystemTime(new Date(2026, 8, 16, 23, 59));
  const View = ({ at }: { at: number }) => <p>{formatTimeOfDay(at, useToday())}</p>;
  render(<View at={new Date(2026, 8, 16, 8).getTime()} />);
  expect(screen.getByText("08:00")).toBeTruthy();
  act(() => void vi.advanceTimersByTime(70_000));
  expect(screen.getByText("16.09., 08:00")).toBeTruthy();
});

/** The age that the clock sees in the last of these messages, each written and received so many ms after the start. */
function ageOfLast(messages: readonly (readonly [written: number, received: number])[], hear = new ForeignClock()) {
  let age = Number.NaN;
  for (const [written, received] of messages) {
    vi.setSystemTime(START + received);
    hear.hear(START + written);
    age = hear.ageOf(START + written);
  }
  return age;
}
/** One message in so many ms for ten minutes, each later than the one before. */
const slowing = (every: number, part: number) =>
  Array.from({ length: (10 * MINUTE) / every }, (_, at) => [at * every, at * every * (1 + part)] as const);

test.each<[string, readonly (readonly [number, number])[], number]>([
  ["a line that gets slower all the time", slowing(1000, 0.1), 59_900],
  ["the same with few messages", slowing(30_000, 0.1), 57_000],
  [
    "the first message came late",
    [
      [0, 20_000],
      [20_000, 20_000],
      [30_000, 35_000],
    ],
    5000,
  ],
  [
    "all that waited while the page hung",
    [
      [0, 0],
      [1000, 40_000],
      [39_000, 40_000],
    ],
    1000,
  ],
  [
    "a message every half minute, and the last two were held up",
    [
      [0, 0],
      [30_000, 50_000],
      [60_000, 80_000],
    ],
    20_000,
  ],
])("what comes late is old: %s", (_, messages, age) => {
  expect(ageOfLast(messages)).toBeCloseTo(age);
});

test.each([-60, -8, 8, 60])("a clock that is set by %i s is known again by the next answer", (seconds) => {
  const clock = new ForeignClock();
  clock.hear(START);
  vi.setSystemTime(START + seconds * 1000 + 150);
  clock.hear(START + 100, 100);
  expect(clock.ageOf(START + 100)).toBeGreaterThanOrEqual(0);
  expect(clock.ageOf(START + 100)).toBeLessThanOrEqual(100);
  expect(Math.abs(clock.at(Date.now()) - START - 150)).toBeLessThanOrEqual(100);
});
