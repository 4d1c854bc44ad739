/*
 * Tests the counting, throttling and shortening that keep the log small. The counter and the
 * throttle write to `lines` through `output`, and fake timers let a minute pass at once, so the
 * tests can compare whole lines, including the seconds in them.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ergebnisKurz, LeiseZaehler, leiseMethode, WiederholDrossel } from "./log-quiet";

let lines: string[];
const output = (line: string) => void lines.push(line);

beforeEach(() => {
  lines = [];
  // Replaces `Date.now` as well as the timers. The counter needs both, because it computes the
  // seconds from the clock.
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

test("frequent notifications are counted in one line per minute", () => {
  const counter = new LeiseZaehler(output);
  for (let i = 0; i < 3; i++) counter.merke("event.tick");
  counter.merke("event.account");
  expect(counter.merke("event.status_changed")).toBe(false);
  vi.advanceTimersByTime(60_000);
  expect(lines).toEqual(["leise tick=3 account=1 (60 s)"]);

  // The pause of ten minutes isn't counted: the time starts again at the next notification, and
  // 1.6 s is rounded to 2.
  vi.advanceTimersByTime(600_000);
  counter.merke("event.tick");
  vi.advanceTimersByTime(1_600);
  expect(counter.flush()).toBe("leise tick=1 (2 s)");
  expect(counter.flush()).toBeNull();
  expect(vi.getTimerCount()).toBe(0);
});

test("a warning is written at once, and its repetitions follow as one line with their count", () => {
  const throttle = new WiederholDrossel(output);
  for (let i = 1; i <= 5; i++) throttle.melde("a", `warning ${i}`);
  throttle.melde("b", "alone");
  vi.advanceTimersByTime(60_000);
  // The count includes the line written at once, and the last text is used. "alone" wasn't
  // repeated, so it gets no second line.
  expect(lines).toEqual(["warning 1", "alone", "warning 5 (×5 in 60 s)"]);
});

test("repetitions of at most 200 warnings are counted, and further warnings are written each time", () => {
  const throttle = new WiederholDrossel(output);
  for (let i = 0; i < 200; i++) throttle.melde(`k${i}`, "x");
  expect([throttle.melde("more", "x"), throttle.melde("more", "x")]).toEqual([true, true]);
  // 200 first warnings plus "more" twice, because no entry is free to remember it.
  expect(lines).toHaveLength(202);
});

test("a frequent notification is recognised only in compact JSON", () => {
  expect(leiseMethode('{"jsonrpc":"2.0","method":"event.tick","params":{}}')).toBe("event.tick");
  expect(leiseMethode('{"method": "event.tick"}')).toBeNull();
});

test("the log contains the lengths of the lists in a bridge result instead of the lists", () => {
  // `ticks` is a number here and not a list, so it stays.
  expect(ergebnisKurz({ bars: [1, 2], symbol: "X", ticks: 4 })).toEqual({ bars_anzahl: 2, symbol: "X", ticks: 4 });
  expect(ergebnisKurz([1])).toEqual([1]);
});

test("a bridge result that is a string is shortened in the log, without its secrets", () => {
  const shown = ergebnisKurz(`{"token":"S3"}${"x".repeat(5_000_000)}`);
  expect(shown).toMatch(/^{"token":"\*\*\*redacted\*\*\*"}x{1000,2000}$/);
});
