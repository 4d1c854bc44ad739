import { afterEach, beforeEach, expect, test } from "vitest";
import { aheadAt, type BarsAhead } from "../../state/accounts/account-clock";
import { TIMEFRAME_SECONDS, type TimeframeCode, timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { positionOfTime, timeOfPosition } from "../drawings/time-to-x";
import type { PriceChart } from "./price-chart";
import { letChartsRun, openTestChart } from "./test-kit";
import { TELLING_TIMEFRAMES, TradingWeek, tellingCount } from "./trading-week";

const { H1: HOUR, D1: DAY, W1: WEEK } = TIMEFRAME_SECONDS;
const at = (iso: string) => Date.parse(`${iso}Z`) / 1000;

interface Market {
  ahead: BarsAhead;
  /** Whether it trades in an hour of the week, counted from Monday's first by a clock whose day ends with New York's. */
  isOpen: (hour: number, day: string) => boolean;
}

const HOLIDAYS = new Set(["12-25", "01-01"]);
const forex: Market = { ahead: "newYorkClose", isOpen: (hour, day) => hour < 120 && !HOLIDAYS.has(day) };
const gold: Market = { ...forex, isOpen: (hour, day) => forex.isOpen(hour, day) && hour % 24 > 0 };
const coins: Market = { ahead: "newYorkClose", isOpen: () => true };
const byUtc: Market = { ...forex, ahead: 0 };
const byFixedClock: Market = { ...gold, ahead: 3 * HOUR };
const byEurope: Market = { ...forex, ahead: "europe" };

/** The bars that begin from one instant of UTC until another, as the account stamps them. */
function barsOf({ ahead, isOpen }: Market, timeframe: string, from: number, to: number): Candle[] {
  const length = timeframeSeconds(timeframe);
  const times = new Set<number>();
  for (let utc = from; utc < to; utc += Math.min(length, HOUR)) {
    const market = utc + aheadAt("newYorkClose", utc);
    const hour = Math.floor(((market - 4 * DAY) % WEEK) / HOUR);
    if (!isOpen(hour, new Date(market * 1000).toISOString().slice(5, 10))) continue;
    times.add(Math.floor((utc + aheadAt(ahead, utc)) / length) * length);
  }
  return [...times].map((time) => ({ time, open: 1, high: 1, low: 1, close: 1, volume: 1 }));
}

function weekOf(market: Market, now: number): TradingWeek {
  const [telling = ""] = TELLING_TIMEFRAMES;
  const bars = barsOf(market, telling, now - 8 * WEEK, now).slice(-tellingCount(telling));
  return TradingWeek.of(bars, telling, market.ahead) as TradingWeek;
}

let chart: PriceChart;
beforeEach(letChartsRun);
afterEach(() => chart?.remove());

/** Answers the bars that it shows. */
function openChart(market: Market, timeframe: string, now: number): Candle[] {
  chart = openTestChart({ width: 1000, timeframe });
  const bars = barsOf(market, timeframe, now - 100 * timeframeSeconds(timeframe), now);
  chart.setSeriesData(bars, 0);
  chart.setTradingWeek(weekOf(market, now));
  return bars;
}

// 2026-10-30 is the Friday before New York's clocks go back.
test.each<[string, Market, TimeframeCode, string]>([
  ["a currency on minutes", forex, "M1", "2026-09-18T20:30"],
  ["a currency on quarters", forex, "M15", "2026-09-18T20:00"],
  ["a currency on hours", forex, "H1", "2026-09-18T12:00"],
  ["a currency on four hours", forex, "H4", "2026-09-18T12:00"],
  ["a currency on days", forex, "D1", "2026-09-17T12:00"],
  ["gold, which pauses each night", gold, "M15", "2026-09-16T20:00"],
  ["a coin", coins, "M15", "2026-09-18T20:00"],
  ["a currency after two holidays on one weekday", forex, "H1", "2026-01-07T12:00"],
  ["a currency while the clocks change", forex, "M15", "2026-10-30T19:00"],
  ["one on an account by UTC while they change", byUtc, "M15", "2026-10-30T19:00"],
  ["gold on an account without summer time", byFixedClock, "H1", "2026-10-30T12:00"],
  ["a currency on an account by UTC, on days", byUtc, "D1", "2026-09-17T12:00"],
  ["one by Europe's clock, whose weeks begin on Sunday until that changes, too", byEurope, "D1", "2026-03-12T12:00"],
  ["a currency before Christmas", forex, "M15", "2026-12-23T12:00"],
  ["a currency on days before Christmas", forex, "D1", "2026-12-10T12:00"],
  ["a coin on an account by UTC while the clocks change", { ...coins, ahead: 0 }, "H1", "2026-10-30T12:00"],
])("the places around %s are those of the candles that were and will be", (_, market, timeframe, now) => {
  const length = timeframeSeconds(timeframe);
  const known = openChart(market, timeframe, at(now));
  const scale = chart.kit.timeScale();
  const later = barsOf(market, timeframe, at(now), at(now) + Math.max(3 * WEEK, 400 * length));
  const coming = later.filter(({ time }) => time > (known.at(-1)?.time ?? 0));

  const last = chart.lastPosition();
  // Further than the chart has places, too. On days that begins to be a guess, as some accounts have a few hours on Sundays.
  const steps = [1, 20, 79, 80, 81, 150].filter((step) => step <= (timeframe === "D1" ? 80 : coming.length));
  const times = steps.map((step) => coming[step - 1]?.time ?? 0);
  expect(steps.map((step) => timeOfPosition(scale, last + step))).toEqual(times);
  expect(times.map((time) => positionOfTime(scale, time))).toEqual(steps.map((step) => last + step));

  const first = known[0]?.time ?? 0;
  const earlier = barsOf(market, timeframe, at(now) - Math.max(4 * WEEK, 600 * length), at(now));
  const before = earlier.map(({ time }) => time).filter((time) => time < first);
  const back = [1, 20, 79, 150].filter((step) => step <= before.length);
  const past = back.map((step) => before.at(-step) ?? 0);
  // The few hours of a Sunday count as such.
  const isGuess = timeframe === "D1" && market.ahead !== "newYorkClose";
  for (const [index, time] of past.entries())
    expect(Math.abs((positionOfTime(scale, time) ?? 0) + (back[index] ?? 0))).toBeLessThan(isGuess ? 3 : 1e-9);
  if (!isGuess) expect(back.map((step) => timeOfPosition(scale, -step))).toEqual(past);

  // What was drawn there stays there when they have come, one by one or all at once.
  for (const [from, count] of [
    [0, 1],
    [1, 2],
    [2, 60],
    [60, 160],
  ] as const) {
    chart.setSeriesData([...known, ...coming.slice(0, count)], known.length + from);
    expect(times.map((time) => positionOfTime(scale, time))).toEqual(steps.map((step) => last + step));
  }
});

test("what was once drawn at a weekend lies between Friday and Monday, whether that has come or not", () => {
  const [now, saturday] = [at("2026-09-18T20:00"), at("2026-09-19T12:00")];
  const known = openChart(forex, "M15", now);
  const place = () => positionOfTime(chart.kit.timeScale(), saturday) ?? 0;
  const before = place();
  const coming = barsOf(forex, "M15", now, now + WEEK);
  const friday = chart.lastPosition() + coming.filter(({ time }) => time < saturday).length;
  expect([Math.floor(before), Math.ceil(before)]).toEqual([friday, friday + 1]);
  chart.setSeriesData([...known, ...coming], 0);
  expect(place()).toBeCloseTo(before, 9);
});
