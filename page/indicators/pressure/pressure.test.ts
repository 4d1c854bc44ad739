import { beforeEach, expect, test, vi } from "vitest";
import type { Candle } from "../../state/types";
import { classifyPressureBars, upperQuantile } from "./pressure-bars";
import { pressureWidths } from "./pressure-layer";
import { getTakerBuyData } from "./taker-buy-data";

const MINUTE = 60;

/** Returns one candle for each minute, starting at `from`. */
const minutes = (from: number, count: number): Candle[] =>
  Array.from({ length: count }, (_, at) => ({
    time: from + at * MINUTE,
    open: 1,
    high: 2,
    low: 1,
    close: 2,
    volume: 5,
  }));

test("a candle is marked if its delta is in the top 10 % of the 200 candles before, but never one of the first 50", () => {
  const bars = minutes(0, 300);
  const deltas = bars.map((_, at) => (at === 10 ? 900 : (at % 100) + 1));
  deltas[260] = -95;
  deltas[261] = 0;
  const taker = new Map(bars.map(({ time }, at) => [time, { volume: 1000, takerBuy: 500 + (deltas[at] ?? 0) / 2 }]));
  taker.delete(262 * MINUTE);
  const marks = classifyPressureBars(bars, taker);
  const markAt = (at: number) => marks.get(at * MINUTE);
  expect([10, 49, 260, 261, 262].map(markAt)).toEqual([undefined, undefined, "verkauf", undefined, undefined]);

  // Calculate the same marks in a simpler way, by sorting the whole window again for each candle.
  const sizes: number[] = [];
  const expected = new Map();
  bars.forEach(({ time }, at) => {
    if (at === 262) return;
    const delta = deltas[at] ?? 0;
    const window = sizes.slice(-200).sort((a, b) => a - b);
    if (window.length >= 50 && delta !== 0 && Math.abs(delta) >= upperQuantile(window, 0.1))
      expected.set(time, delta > 0 ? "kauf" : "verkauf");
    sizes.push(Math.abs(delta));
  });
  expect(marks).toEqual(expected);
});

test.each([
  [0, 1, 0],
  [5, 4, 0],
  [10, 8, 2],
])("with %d px between candles, a body is %d px wide, and its outline %d px", (spacing, body, outline) => {
  expect(pressureWidths(spacing)).toEqual({ body, outline });
});

const asked: URL[] = [];
let reply: (url: URL) => { ok: boolean; rows: unknown };
/** The current time at the exchange, in seconds. */
let now: number;
const klines = (url: URL) => {
  const newest = Math.floor(Number(url.searchParams.get("endTime") ?? now * 1000) / 60_000) * 60_000;
  const count = Number(url.searchParams.get("limit"));
  const times = Array.from({ length: count }, (_, at) => newest - (count - 1 - at) * 60_000);
  return times.map((openMs) => [openMs, "1", "1", "1", "1", "10", 0, "", 0, "7"]);
};

beforeEach(() => {
  vi.useFakeTimers();
  now = 6_000_000;
  asked.length = 0;
  reply = (url) => ({ ok: true, rows: klines(url) });
  vi.stubGlobal("fetch", async (address: string) => {
    const url = new URL(address);
    asked.push(url);
    const { ok, rows } = reply(url);
    return { ok, status: ok ? 200 : 400, json: async () => rows };
  });
  return () => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  };
});

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const wanted = () => asked.map(({ searchParams: q }) => `${q.get("symbol")} ${q.get("endTime")} ${q.get("limit")}`);

/** Returns the newest candles. */
const lastMinutes = (count: number) => minutes(now - (count - 1) * MINUTE, count);

test("the newest candles are loaded first, and then all older ones without a gap", async () => {
  const look = (count: number) => getTakerBuyData("XRPUSD", "M1", lastMinutes(count));
  const missing = (count: number) => lastMinutes(count).filter(({ time }) => !look(count)?.get(time)).length;
  expect(look(2500)).toBeNull();
  await pass(0);
  expect(look(2500)?.get(now)).toEqual({ volume: 10, takerBuy: 7 });
  expect(missing(2500)).toBe(0);
  const [newest, ...older] = wanted();
  expect([newest, older.length]).toEqual(["XRPUSDT null 1000", 2]);
  await pass(60_000);
  look(2500);
  await pass(0);
  expect(wanted().slice(3)).toEqual(["XRPUSDT null 50"]);

  expect(missing(9000)).toBeLessThanOrEqual(6500);
  for (let looks = 0; looks < 3; looks++) {
    await pass(5000);
    look(9000);
  }
  await pass(0);
  expect(missing(9000)).toBe(0);
  expect(asked).toHaveLength(4 + 6);
});

test("candles from a time without requests are loaded later", async () => {
  const taker = (count: number) => getTakerBuyData("ADAUSD", "M1", lastMinutes(count));
  taker(100);
  await pass(60_000);
  now += 1500 * MINUTE;
  taker(1600);
  await pass(0);
  expect(lastMinutes(1600).filter(({ time }) => !taker(1600)?.get(time))).toEqual([]);
});

test("a rejected request is repeated after five minutes, and a timeframe that the exchange lacks isn't requested", async () => {
  reply = () => ({ ok: false, rows: null });
  const bars = minutes(0, 2);
  for (const ms of [0, 60_000, 239_000, 2000]) {
    getTakerBuyData("EURCHF", "M1", bars);
    await pass(ms);
  }
  expect(asked).toHaveLength(1);
  getTakerBuyData("EURCHF", "M1", bars);
  expect(asked).toHaveLength(2);
  expect(getTakerBuyData("BTCUSD", "M3", bars)).toBeNull();
  expect(asked).toHaveLength(2);
});

test("the exchange's candles are found even if the account's clock differs from UTC", async () => {
  const ahead = 2 * 3600;
  now = 600_000 + 2 * MINUTE;
  const bars = minutes(600_000 + ahead, 3);
  getTakerBuyData("LTCUSD", "M1", bars, ahead);
  await pass(0);
  const taker = getTakerBuyData("LTCUSD", "M1", bars, ahead);
  expect([now, now + MINUTE].map((time) => taker?.get(time + ahead)?.volume)).toEqual([10, undefined]);
});

test("if the exchange trades only single coins, the volume is converted to units of 1000 coins", async () => {
  reply = (url) => ({ ok: url.searchParams.get("symbol") === "BONKUSDT", rows: klines(url) });
  const bars = lastMinutes(3);
  getTakerBuyData("1000BONKUSD", "M1", bars);
  await pass(0);
  expect(asked).toHaveLength(2);
  expect(getTakerBuyData("1000BONKUSD", "M1", bars)?.get(now)).toEqual({ volume: 0.01, takerBuy: 0.007 });
});

test("invalid rows of an answer are skipped", async () => {
  const row = (ms: unknown, volume: unknown) => [ms, 0, 0, 0, 0, volume, 0, 0, 0, "1"];
  reply = () => ({ ok: true, rows: [row(60_000, "4"), row(null, "4"), row(120_000, ""), "no", [180_000, 1]] });
  const bars = minutes(60, 3);
  getTakerBuyData("DOGEUSD", "M1", bars);
  await pass(0);
  const taker = getTakerBuyData("DOGEUSD", "M1", bars);
  expect([0, 60, 120, 180].map((time) => taker?.get(time)?.volume)).toEqual([undefined, 4, undefined, undefined]);
});
