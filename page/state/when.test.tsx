import { act, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { formatTimeOfDay } from "../texts/times";
import { useToday } from "./use-now";
import { ForeignClock } from "./when";

const START = Date.UTC(2026, 0, 5, 12);
const MINUTE = 60_000;

beforeEach(() => void vi.useFakeTimers({ now: START }));
afterEach(() => void vi.useRealTimers());

test("a time is shown with its date as soon as it is from yesterday, without any other change", () => {
  vi.setSystemTime(new Date(2026, 8, 16, 23, 59));
  const View = ({ at }: { at: number }) => <p>{formatTimeOfDay(at, useToday())}</p>;
  render(<View at={new Date(2026, 8, 16, 8).getTime()} />);
  expect(screen.getByText("08:00")).toBeTruthy();
  act(() => void vi.advanceTimersByTime(70_000));
  expect(screen.getByText("16.09., 08:00")).toBeTruthy();
});

/** Returns the age of the last message. `written` and `received` are in ms after the start. */
function ageOfLast(messages: readonly (readonly [written: number, received: number])[], hear = new ForeignClock()) {
  let age = Number.NaN;
  for (const [written, received] of messages) {
    vi.setSystemTime(START + received);
    hear.hear(START + written);
    age = hear.ageOf(START + written);
  }
  return age;
}
/** Returns a message every `every` ms for ten minutes. The delay grows with each message. */
const slowing = (every: number, part: number) =>
  Array.from({ length: (10 * MINUTE) / every }, (_, at) => [at * every, at * every * (1 + part)] as const);

test.each<[string, readonly (readonly [number, number])[], number]>([
  ["the delay grows steadily, with a message every second", slowing(1000, 0.1), 59_900],
  ["the delay grows steadily, with a message every 30 s", slowing(30_000, 0.1), 57_000],
  [
    "the first message arrives late",
    [
      [0, 20_000],
      [20_000, 20_000],
      [30_000, 35_000],
    ],
    5000,
  ],
  [
    "messages arrive together after the page was blocked",
    [
      [0, 0],
      [1000, 40_000],
      [39_000, 40_000],
    ],
    1000,
  ],
  [
    "a message every 30 s, and the last two are delayed",
    [
      [0, 0],
      [30_000, 50_000],
      [60_000, 80_000],
    ],
    20_000,
  ],
])("a delayed message counts as old: %s", (_, messages, age) => {
  expect(ageOfLast(messages)).toBeCloseTo(age);
});

test.each([-60, -8, 8, 60])("after a clock change of %i s, the next answer corrects the estimate", (seconds) => {
  const clock = new ForeignClock();
  clock.hear(START);
  vi.setSystemTime(START + seconds * 1000 + 150);
  clock.hear(START + 100, 100);
  expect(clock.ageOf(START + 100)).toBeGreaterThanOrEqual(0);
  expect(clock.ageOf(START + 100)).toBeLessThanOrEqual(100);
  expect(Math.abs(clock.at(Date.now()) - START - 150)).toBeLessThanOrEqual(100);
});
