import { beforeEach, expect, test } from "vitest";
import { AccountClockStore, tellAccountClock } from "../state/accounts/account-clock";
import { barTimeOf, utcOfBarTime } from "./bar-time";

const HOUR = 3600;
const at = (iso: string) => Date.parse(`${iso}Z`) / 1000;
const clock = () => AccountClockStore.getState().ahead.mt;

beforeEach(() => AccountClockStore.setState({ ahead: {} }));

test.each([
  ["winter", "2026-01-15T12:00", 2],
  ["the last minute of the winter", "2026-03-08T06:59", 2],
  ["the first minute of the summer", "2026-03-08T07:00", 3],
  ["summer", "2026-07-15T12:00", 3],
  ["the first minute of the next winter", "2026-11-01T06:00", 2],
])("most brokers' clocks follow New York's summer time: %s", (_, iso, hours) => {
  tellAccountClock("mt", 2 * HOUR, true, at("2026-12-01T12:00"));
  const ahead = clock() ?? 0;
  expect(barTimeOf(at(iso), ahead) - at(iso)).toBe(hours * HOUR);
  expect(utcOfBarTime(barTimeOf(at(iso), ahead), ahead)).toBe(at(iso));
});

test.each([
  ["Europe's clock", "2026-03-20T12:00", 2, "2026-07-15T12:00", 3],
  ["a clock that never changes", "2026-07-15T12:00", 2, "2026-01-15T12:00", 2],
])(
  "%s is recognised once it differs from New York's clock, and is then used for the whole year",
  (_, seen, hours, later, ahead) => {
    tellAccountClock("mt", 2 * HOUR, true, at("2026-01-15T12:00"));
    tellAccountClock("mt", hours * HOUR, true, at(seen));
    tellAccountClock("mt", ahead * HOUR, true, at(later));
    expect(barTimeOf(at(seen), clock() ?? 0) - at(seen)).toBe(hours * HOUR);
  },
);

test("any other clock is ahead of UTC by the same time all year", () => {
  tellAccountClock("mt", 2 * HOUR, true, at("2026-07-01T12:00"));
  expect(barTimeOf(at("2026-01-15T12:00"), clock() ?? 0)).toBe(at("2026-01-15T14:00"));
});

test("an uncertain reading can only increase the known difference", () => {
  const now = at("2026-07-01T12:00");
  tellAccountClock("mt", HOUR, true, now);
  tellAccountClock("mt", 0, false, now);
  expect(clock()).toBe(HOUR);
  tellAccountClock("mt", 5 * HOUR, false, now);
  expect(clock()).toBe(5 * HOUR);
});
