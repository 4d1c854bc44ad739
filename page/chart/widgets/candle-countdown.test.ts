import { expect, test } from "vitest";
import { candleSecondsLeft, formatCountdown } from "./candle-countdown";

const WEDNESDAY = "2026-09-16T";

test.each([
  ["H1", "10:59:50", false, "0:10"],
  ["H1", "11:00:00", false, "0:00"],
  ["H1", "11:00:01", false, "59:59"],
  ["D1", "10:30:00", false, "13:30:00"],
  ["MN", "23:00:00", false, "337:00:00"],
  ["W1", "23:00:00", true, "97:00:00"],
  ["MN", "23:00:00", true, "337:00:00"],
  ["M1", "10:59:50.500", true, "0:10"],
  ["?", "10:59:50", true, "0:00"],
])("a candle of %s at %s (UTC calendar: %s) closes in %s", (timeframe, time, calendar, text) => {
  expect(formatCountdown(candleSecondsLeft(timeframe, Date.parse(`${WEDNESDAY}${time}Z`), calendar))).toBe(text);
});

test("an account's week ends when its next bar begins, even if this week's bar hasn't arrived yet", () => {
  const sunday = Date.parse("2026-09-13T00:00:00Z") / 1000;
  const left = (newest: number) => candleSecondsLeft("W1", Date.parse(`${WEDNESDAY}23:00:00Z`), false, newest);
  expect([left(sunday), left(sunday - 7 * 86_400)].map(formatCountdown)).toEqual(["73:00:00", "73:00:00"]);
});
