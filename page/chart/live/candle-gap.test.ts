import { expect, test } from "vitest";
import { TradingWeek } from "../price-chart/trading-week";
import { CandleGap } from "./candle-gap";

const HOUR = 3600;
const at = (text: string) => Date.parse(`2026-03-${text}Z`) / 1000;
const clockOf = (time: number | null) => time && new Date(time * 1000).toISOString().slice(8, 16);

// 2026-03-06 is a Friday. The account's clock is two hours ahead of UTC, and its market is open from Monday to Friday.
test.each<[string, string, string, [from: string, to: string][], string | null]>([
  ["the uploaded candles end hours before the first price", "M1", "04T09:00", [["04T12:00", "04T12:05"]], "04T09:00"],
  ["the uploaded candles are a few minutes late", "M1", "04T13:50", [["04T12:00", "04T12:05"]], null],
  ["one candle of an hour is missing", "H1", "04T13:00", [["04T12:10", "04T12:30"]], "04T13:00"],
  ["only the running candle isn't uploaded yet", "H1", "04T14:00", [["04T12:50", "04T12:55"]], null],
  ["the market was closed in between", "M15", "07T00:00", [["08T22:05", "08T22:10"]], null],
  ["Friday's candle is the last whole day on Monday", "D1", "07T00:00", [["09T12:00", "09T12:05"]], null],
  ["Friday's evening and Monday's morning are missing", "H1", "06T20:00", [["09T08:00", "09T08:05"]], "06T20:00"],
  [
    "the computer slept for hours",
    "M1",
    "04T10:00",
    [
      ["04T08:00", "04T09:00"],
      ["04T12:00", "04T12:05"],
    ],
    "04T11:00",
  ],
  [
    "the missing candles were uploaded later",
    "M1",
    "04T14:00",
    [
      ["04T08:00", "04T09:00"],
      ["04T12:00", "04T12:05"],
    ],
    null,
  ],
  // The server repeats the price every second, even if it doesn't change.
  ["the price doesn't change for hours", "M1", "04T10:00", [["04T08:00", "04T13:00"]], null],
])("candles are missing after a certain time, or none: %s", (_, timeframe, uploaded, heard, missing) => {
  const gap = new CandleGap(timeframe);
  let now = 0;
  for (const [from, to] of heard) for (now = at(from); now <= at(to); now += 60) gap.hear(now);
  expect(clockOf(gap.after(at(uploaded), now - 60, TradingWeek.usual, 2 * HOUR))).toBe(missing);
});
