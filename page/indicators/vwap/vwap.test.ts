import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { IndicatorContext } from "../../feeds/maths/study";
import type { Candle } from "../../state/types";
import { runIndicator } from "../engine/run-indicator";
import { subscribeIndicatorRecompute } from "../recompute";

const HOUR = 3600;
const LENGTHS: Record<string, number> = { "1m": 60, "1h": HOUR, "1d": 24 * HOUR, "1w": 7 * 24 * HOUR };
/** 2019-12-30, a Monday, so that a week starts here. */
const START = 1_577_664_000;
const WEEKS = 110;

/** The time of the market's highest price, which was reached in only one minute of one hour. */
const PEAK = START + 1000 * HOUR + 17 * 60;
const hours: Candle[] = Array.from({ length: WEEKS * 168 }, (_, at) => {
  const close = 100 + Math.sin(at / 50) * 20;
  const high = START + at * HOUR === PEAK - 17 * 60 ? 500 : close + 1;
  return { time: START + at * HOUR, open: close, high, low: close - 1, close, volume: 1 + (at % 7) };
});

const requests: string[] = [];
let answer: (interval: string) => "candles" | "nothing" | "failure" = () => "candles";

function candlesOf(interval: string, end: number, limit: number): Candle[] {
  const length = LENGTHS[interval] ?? HOUR;
  if (interval === "1h") return hours.filter(({ time }) => time <= end).slice(-limit);
  const candles: Candle[] = [];
  const last = Math.min(end, START + WEEKS * 7 * 24 * HOUR - 1);
  for (let time = last - ((last - START) % length); time >= START && candles.length < limit; time -= length) {
    const high = PEAK >= time && PEAK < time + length ? 500 : 130;
    candles.unshift({ time, open: 100, high, low: 70, close: 100, volume: 1 });
  }
  return candles;
}

beforeEach(() => {
  requests.length = 0;
  answer = () => "candles";
  vi.stubGlobal("fetch", async (url: string) => {
    const query = new URL(url).searchParams;
    const interval = query.get("interval") ?? "";
    requests.push(interval);
    const kind = answer(interval);
    if (kind === "failure") return new Response("", { status: 500 });
    const end = Number(query.get("endTime") ?? Date.now()) / 1000;
    const candles = kind === "nothing" ? [] : candlesOf(interval, end, Number(query.get("limit")));
    return Response.json(
      candles.map(({ time, open, high, low, close, volume }) => [time * 1000, open, high, low, close, volume]),
    );
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

const context = (symbol: string): IndicatorContext => ({ symbol, timeframe: "H1", quelle: "binance", marktTyp: null });
const nextRecompute = () =>
  new Promise<void>((resolve) => {
    const end = subscribeIndicatorRecompute(() => {
      end();
      resolve();
    });
  });
/** Waits for all requests. The answers come from this test, so they need less than 50 ms. */
const untilQuiet = () => new Promise((resolve) => setTimeout(resolve, 50));
const lastOf = (run: ReturnType<typeof runIndicator>, bars: readonly Candle[]) =>
  run.slots[0]?.output.value(bars.length - 1);

/** Calculates the newest value of the VWAP from all hours since `from`. */
function vwapSince(from: number, until = hours.length): number {
  const counted = hours.slice(0, until).filter(({ time }) => time + HOUR > from);
  const volume = counted.reduce((sum, bar) => sum + (bar.volume ?? 0), 0);
  const paid = counted.reduce((sum, { high, low, close, volume = 0 }) => sum + ((high + low + close) / 3) * volume, 0);
  return paid / volume;
}

test("a VWAP that starts before the chart's first bar includes the history, which is loaded once", async () => {
  const from = START + 15_000 * HOUR;
  const instance = { defId: "vwap", params: { anker: "manuell", ankerZeit: from } };
  const bars = hours.slice(-500);
  const run = runIndicator(instance, bars, context("BTCUSD"));
  expect(lastOf(run, bars)).toBeNaN();
  await nextRecompute();
  run.follow(bars);
  expect(lastOf(run, bars)).toBeCloseTo(vwapSince(from), 9);

  // When a full chart drops its first bars, the sums stay right without another request.
  requests.length = 0;
  const later = bars.slice(120);
  expect(lastOf(runIndicator(instance, later, context("BTCUSD")), later)).toBeCloseTo(vwapSince(from), 9);
  expect(requests).toEqual([]);
});

test("older bars in front of the chart cause no new request, even while the history is loading", async () => {
  const from = START + 15_500 * HOUR;
  const instance = { defId: "vwap", params: { anker: "manuell", ankerZeit: from } };
  const recomputed = nextRecompute();
  for (const count of [500, 700]) runIndicator(instance, hours.slice(-count), context("BTCUSD"));
  await recomputed;
  const asked = requests.length;
  for (const count of [700, 900]) {
    const bars = hours.slice(-count);
    expect(lastOf(runIndicator(instance, bars, context("BTCUSD")), bars)).toBeCloseTo(vwapSince(from), 9);
  }
  await untilQuiet();
  expect(requests).toHaveLength(asked);
  expect(asked).toBe(3);
});

test("a failed request doesn't count as the start of the history", async () => {
  const from = START + 12_000 * HOUR;
  const instance = { defId: "vwap", params: { anker: "manuell", ankerZeit: from } };
  const bars = hours.slice(-500);
  answer = () => (requests.length === 3 ? "failure" : "candles");
  const run = runIndicator(instance, bars, context("ETHUSD"));
  await untilQuiet();
  run.follow(bars);
  expect(lastOf(run, bars)).toBeNaN();
  expect(requests).toHaveLength(3);

  // The request is repeated only after a pause of five minutes, with the next price.
  const now = Date.now();
  vi.spyOn(Date, "now").mockImplementation(() => now + 5 * 60_000 + 2000);
  const recomputed = nextRecompute();
  run.follow(bars);
  await recomputed;
  run.follow(bars);
  expect(lastOf(run, bars)).toBeCloseTo(vwapSince(from), 9);
});

test("the all-time high is found to the minute, but not if some weeks are missing", async () => {
  const bars = hours.slice(900, 1200);
  const instance = { defId: "vwap", params: { anker: "ath" } };
  answer = () => (requests.length === 2 ? "failure" : "candles");
  const failed = runIndicator(instance, bars, context("BTCUSD"));
  await untilQuiet();
  failed.follow(bars);
  expect(lastOf(failed, bars)).toBeNaN();

  // All requests after the weeks fail. The start of the week must not be stored as the exact time.
  answer = () => (requests.length > 4 ? "failure" : "candles");
  const refused = runIndicator(instance, bars, context("ETHUSD"));
  await untilQuiet();
  refused.follow(bars);
  expect(requests.slice(2)).toEqual(["1w", "1w", "1d", "1w"]);
  expect(lastOf(refused, bars)).toBeNaN();

  answer = () => "candles";
  runIndicator(instance, bars, context("SOLUSD"));
  await nextRecompute();
  const run = runIndicator(instance, bars, context("SOLUSD"));
  expect(bars.findIndex((_, at) => !Number.isNaN(run.slots[0]?.output.value(at)))).toBe(100);
  expect(lastOf(run, bars)).toBeCloseTo(vwapSince(PEAK, 1200), 9);
  expect(requests).toContain("1m");
});
