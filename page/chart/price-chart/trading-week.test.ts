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
  /**
   * Returns true if the market trades in this hour of the week. Hour 0 is Monday's first hour, by a clock whose day
   * ends when New York closes. `day` is the date as "MM-DD".
   */
  isOpen: (hour: number, day: string) => boolean;
}

const HOLIDAYS = new Set(["12-25", "01-01"]);
const forex: Market = { ahead: "newYorkClose", isOpen: (hour, day) => hour < 120 && !HOLIDAYS.has(day) };
const gold: Market = { ...forex, isOpen: (hour, day) => forex.isOpen(hour, day) && hour % 24 > 0 };
const coins: Market = { ahead: "newYorkClose", isOpen: () => true };
const byUtc: Market = { ...forex, ahead: 0 };
const byFixedClock: Market = { ...gold, ahead: 3 * HOUR };
const byEurope: Market = { ...forex, ahead: "europe" };

/** Returns the bars that begin between two UTC times. The bars' own times are by the account's clock. */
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

/** Opens a chart of the market and returns its bars. */
function openChart(market: Market, timeframe: string, now: number): Candle[] {
  chart = openTestChart({ width: 1000, timeframe });
  const bars = barsOf(market, timeframe, now - 100 * timeframeSeconds(timeframe), now);
  chart.setSeriesData(bars, 0);
  chart.setTradingWeek(weekOf(market, now));
  return bars;
}

// 2026-10-30 is the Friday before New York's clocks go back.
test.each<[string, Market, TimeframeCode, string]>([
  ["a currency, with M1 candles", forex, "M1", "2026-09-18T20:30"],
  ["a currency, with M15 candles", forex, "M15", "2026-09-18T20:00"],
  ["a currency, with H1 candles", forex, "H1", "2026-09-18T12:00"],
  ["a currency, with H4 candles", forex, "H4", "2026-09-18T12:00"],
  ["a currency, with daily candles", forex, "D1", "2026-09-17T12:00"],
  ["gold, which isn't traded for an hour each night", gold, "M15", "2026-09-16T20:00"],
  ["a coin", coins, "M15", "2026-09-18T20:00"],
  ["a currency after two holidays on one weekday", forex, "H1", "2026-01-07T12:00"],
  ["a currency, while New York's clocks change", forex, "M15", "2026-10-30T19:00"],
  ["a currency on an account with UTC times, while New York's clocks change", byUtc, "M15", "2026-10-30T19:00"],
  ["gold, on an account without summer time", byFixedClock, "H1", "2026-10-30T12:00"],
  ["a currency on an account with UTC times, with daily candles", byUtc, "D1", "2026-09-17T12:00"],
  ["a currency, while New York's clock has changed but the account's hasn't", byEurope, "D1", "2026-03-12T12:00"],
  ["a currency before Christmas", forex, "M15", "2026-12-23T12:00"],
  ["a currency before Christmas, with daily candles", forex, "D1", "2026-12-10T12:00"],
  ["a coin on an account with UTC times, while clocks change", { ...coins, ahead: 0 }, "H1", "2026-10-30T12:00"],
])("positions before and after the loaded candles match the real candles: %s", (_, market, timeframe, now) => {
  const length = timeframeSeconds(timeframe);
  const known = openChart(market, timeframe, at(now));
  const scale = chart.kit.timeScale();
  const later = barsOf(market, timeframe, at(now), at(now) + Math.max(3 * WEEK, 400 * length));
  const coming = later.filter(({ time }) => time > (known.at(-1)?.time ?? 0));

  const last = chart.lastPosition();
  // Some steps go beyond the last empty bar. For daily candles, that would be a guess, because some accounts have a
  // short candle on Sundays.
  const steps = [1, 20, 79, 80, 81, 150].filter((step) => step <= (timeframe === "D1" ? 80 : coming.length));
  const times = steps.map((step) => coming[step - 1]?.time ?? 0);
  expect(steps.map((step) => timeOfPosition(scale, last + step))).toEqual(times);
  expect(times.map((time) => positionOfTime(scale, time))).toEqual(steps.map((step) => last + step));

  const first = known[0]?.time ?? 0;
  const earlier = barsOf(market, timeframe, at(now) - Math.max(4 * WEEK, 600 * length), at(now));
  const before = earlier.map(({ time }) => time).filter((time) => time < first);
  const back = [1, 20, 79, 150].filter((step) => step <= before.length);
  const past = back.map((step) => before.at(-step) ?? 0);
  // Some accounts have a short daily candle on Sundays, so the positions of earlier days are only approximate.
  const isGuess = timeframe === "D1" && market.ahead !== "newYorkClose";
  for (const [index, time] of past.entries())
    expect(Math.abs((positionOfTime(scale, time) ?? 0) + (back[index] ?? 0))).toBeLessThan(isGuess ? 3 : 1e-9);
  if (!isGuess) expect(back.map((step) => timeOfPosition(scale, -step))).toEqual(past);

  // Drawings keep their positions when the future candles arrive, one by one or many at once.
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

test.each<[string, string, days: number, trades: boolean]>([
  ["are read from the chart's own bars", "M5", 10, false],
  ["are the usual ones if the chart has only a few days", "M5", 4, true],
  ["are the usual ones in a daily chart", "D1", 60, true],
])("the hours of a share %s", (_, timeframe, days, trades) => {
  const share: Market = { ahead: 0, isOpen: (hour) => hour < 120 && hour % 24 >= 17 && hour % 24 < 23 };
  const [evening, morning] = [at("2026-09-17T00:00"), at("2026-09-17T12:00")];
  const week = TradingWeek.ofChart(barsOf(share, timeframe, morning - days * DAY, morning), timeframe, share.ahead);
  expect(week.tradedBetween(evening, morning) > 0).toBe(trades);
});

test("a point on a weekend lies between Friday's and Monday's candles, even before Monday's have come", () => {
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
