import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createClock } from "./clock";

beforeEach(() => {
  vi.useFakeTimers({ now: 5_000 });
});
afterEach(() => {
  vi.useRealTimers();
});

it("the clock runs, stops and jumps, and its timers follow", () => {
  const clock = createClock(1_000_000);
  const times: number[] = [];
  const end = clock.every(1000, () => times.push(clock.now()));
  vi.advanceTimersByTime(2000);
  clock.speed(10);
  vi.advanceTimersByTime(200);
  expect(times).toEqual([1_001_000, 1_002_000, 1_003_000, 1_004_000]);

  clock.speed(0);
  vi.advanceTimersByTime(60_000);
  expect(clock.now()).toBe(1_004_000);
  // After a jump over many intervals, the timer calls back once and not once for each missed interval.
  clock.set(2_000_000);
  vi.advanceTimersByTime(60_000);
  expect(times.slice(4)).toEqual([2_000_000]);

  clock.speed(1);
  clock.set(500_000);
  vi.advanceTimersByTime(1000);
  expect(times.slice(5)).toEqual([501_000]);
  end();
  expect(vi.getTimerCount()).toBe(0);
});
