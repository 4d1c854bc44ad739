import { beforeEach, expect, test, vi } from "vitest";
import type { Candle } from "../../state/types";
import { classifyPressureBars, upperQuantile } from "./pressure-bars";
import { pressureWidths } from "./pressure-layer";
import { getTakerBuyData } from "./taker-buy-data";

const MINUTE = 60;

/** Candles from a time on, one a minute. */
const minutes = (from: number, count: number): Candle[] =>
  Array.from({ length: count }, (_, at) => ({
    time: from + at * MINUTE,
    open: 1,
    high: 2,
    low: 1,
    close: 2,
    volume: 5,
  }));

test("marks a candle whose delta is among the largest tenth of the 200 before, and none of the first 50", () => {
  const bars = minutes(0, 300);
  const deltas = bars.map((_, at) => (at === 10 ? 900 : (at % 100) + 1));
  deltas[260] = -95;
  deltas[261] = 0;
  const taker = new Map(bars.map(({ time }, at) => [time, { volume: 1000, takerBuy: 500 + (deltas[at] ?? 0) / 2 }]));
  taker.delete(262 * MINUTE);
  const marks = classifyPressureBars(bars, taker);
  const markAt = (at: number) => marks.get(at * MINUTE);
  expect([10, 49, 260, 261, 262].map(markAt)).toEqual([undefined, undefined, "verkauf", undefined, undefined]);

  // The same by sorting the window anew for each candle.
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
])("at %d px between candles a body is %d px wide with %d px around it", (spacing, body, outline) => {
  expect(pressureWidths(spacing)).toEqual({ body, outline });
});

const asked: URL[] = [];
let reply: (url: URL) => { ok: boolean; rows: unknown };
const klines = (url: URL) => {
  const from = Number(url.searchParams.get("startTime") ?? 0);
  const count = Number(url.searchParams.get("limit"));
  return Array.from({ length: count }, (_, at) => [from + at * 60_000, "1", "1", "1", "1", "10", 0, "", 0, "7"]);
};

beforeEach(() => {
  vi.useFakeTimers();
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
const wanted = () => asked.map(({ searchParams: q }) => `${q.get("symbol")} ${q.get("startTime")} ${q.get("limit")}`);

test("loads three pages once, then the newest candles a minute, and all anew when older bars come", async () => {
  const bars = minutes(600_000, 10);
  expect(getTakerBuyData("XRPUSD", "M1", bars)).toBeNull();
  await pass(0);
  expect(getTakerBuyData("XRPUSD", "M1", bars)?.get(600_000)).toEqual({ volume: 10, takerBuy: 7 });
  expect(wanted()).toEqual(["XRPUSDT 600000000 1000", "XRPUSDT 659940001 1000", "XRPUSDT 719880002 1000"]);
  await pass(60_000);
  getTakerBuyData("XRPUSD", "M1", bars);
  await pass(0);
  expect(wanted().slice(3)).toEqual(["XRPUSDT null 50"]);

  getTakerBuyData("XRPUSD", "M1", minutes(540_000, 1010));
  await pass(0);
  expect(wanted()[4]).toBe("XRPUSDT 540000000 1000");
});

test("what was traded while nobody looked is read afterwards", async () => {
  const start = 600_000;
  let now = start + 100 * MINUTE;
  reply = (url) => {
    const from = url.searchParams.get("startTime") ?? `${(now - 49 * MINUTE) * 1000}`;
    url.searchParams.set("startTime", from);
    return { ok: true, rows: klines(url).filter(([openMs]) => Number(openMs) <= now * 1000) };
  };
  const taker = () => getTakerBuyData("ADAUSD", "M1", minutes(start, 10));
  taker();
  await pass(60_000);
  now += 300 * MINUTE;
  taker();
  await pass(0);
  expect(minutes(start, 401).filter(({ time }) => !taker()?.get(time))).toEqual([]);
});

test("waits five minutes after a refusal, and asks for no timeframe that the exchange lacks", async () => {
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

test("finds the exchange's candles under the times of an account's clock", async () => {
  const ahead = 2 * 3600;
  const bars = minutes(600_000 + ahead, 3);
  getTakerBuyData("LTCUSD", "M1", bars, ahead);
  await pass(0);
  expect(wanted()[0]).toBe("LTCUSDT 600000000 1000");
  const taker = getTakerBuyData("LTCUSD", "M1", bars, ahead);
  expect([600_000 + ahead, 600_000].map((time) => taker?.get(time)?.volume)).toEqual([10, undefined]);
});

test("a coin that the exchange doesn't trade by the thousand is counted in thousands", async () => {
  reply = (url) => ({ ok: url.searchParams.get("symbol") === "BONKUSDT", rows: klines(url) });
  const bars = minutes(60, 3);
  getTakerBuyData("1000BONKUSD", "M1", bars);
  await pass(0);
  expect(asked).toHaveLength(4);
  expect(getTakerBuyData("1000BONKUSD", "M1", bars)?.get(60)).toEqual({ volume: 0.01, takerBuy: 0.007 });
});

test("odd rows of an answer cost only themselves", async () => {
  const row = (ms: unknown, volume: unknown) => [ms, 0, 0, 0, 0, volume, 0, 0, 0, "1"];
  reply = () => ({ ok: true, rows: [row(60_000, "4"), row(null, "4"), row(120_000, ""), "no", [180_000, 1]] });
  const bars = minutes(60, 3);
  getTakerBuyData("DOGEUSD", "M1", bars);
  await pass(0);
  const taker = getTakerBuyData("DOGEUSD", "M1", bars);
  expect([0, 60, 120, 180].map((time) => taker?.get(time)?.volume)).toEqual([undefined, 4, undefined, undefined]);
});
