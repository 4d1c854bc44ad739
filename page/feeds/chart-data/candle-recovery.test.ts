import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { Candle } from "../../state/types";
import { ForeignClock, serverClock } from "../../state/when";
import { type CandleFetchResult, fetchBitgetCandlesStrict } from "../rest/bitget-strict-candles";
import { recoveryFetchCount } from "./candle-gaps";
import { firstChangedBar, MAX_CHART_BARS, mergeRecoveredCandles } from "./candle-merge";
import { type CandleRecoveryOptions, createCandleRecovery } from "./candle-recovery";

const NOON = Date.UTC(2026, 0, 5, 12);
const MINUTE = 60;
/** Returns `count` one-minute bars. The newest bar opened `age` minutes before noon. */
const minutes = (count: number, age = 0): Candle[] =>
  Array.from({ length: count }, (_, at) => bar(NOON / 1000 - (count - 1 - at + age) * MINUTE));
const bar = (time: number, change: Partial<Candle> = {}): Candle => ({
  time,
  open: 10,
  high: 12,
  low: 8,
  close: 11,
  volume: 5,
  ...change,
});
const ok = (candles: Candle[]): CandleFetchResult => ({ status: "ok", candles, exhausted: false, retryAfterMs: 0 });
const failed = (retryAfterMs = 5000): CandleFetchResult => ({ ...ok([]), status: "error", retryAfterMs });

describe("the merge with the exchange's candles", () => {
  const now = NOON + 10_000;
  const local = [...minutes(2, 1), bar(NOON / 1000, { high: 20, close: 19, volume: 0 })];
  const fetched = [bar(NOON / 1000 - MINUTE, { close: 9 }), bar(NOON / 1000, { low: 5 })];

  test("replaces finished bars, and combines both versions of the running bar", () => {
    const merged = mergeRecoveredCandles(local, fetched, "M1", now, true);
    expect(merged).toEqual([local[0], fetched[0], bar(NOON / 1000, { high: 20, low: 5, close: 19 })]);
    expect(mergeRecoveredCandles(local, fetched, "M1", now, false).at(-1)?.close).toBe(11);
  });

  test("finds the first bar that the chart must redraw, even if a full list drops its oldest bar", () => {
    expect(firstChangedBar(local, mergeRecoveredCandles(local, fetched, "M1", now, true))).toBe(1);
    const full = minutes(MAX_CHART_BARS, 1);
    const merged = mergeRecoveredCandles(full, minutes(3), "M1", now, false);
    expect(merged).toHaveLength(MAX_CHART_BARS);
    expect(firstChangedBar(full, merged)).toBe(MAX_CHART_BARS - 1);
  });
});

test("a run requests the candles back to the first gap", () => {
  const whole = minutes(600);
  expect(recoveryFetchCount([], "M1", NOON)).toBe(500);
  expect(recoveryFetchCount(whole, "M1", NOON)).toBe(10);
  expect(recoveryFetchCount(whole.toSpliced(400, 1), "M1", NOON)).toBe(203);
  expect(recoveryFetchCount(minutes(5, 50_000), "M1", NOON)).toBe(1000);
});

describe("the recovery of candles", () => {
  let bars: Candle[];
  let answer: () => CandleFetchResult;
  let runs: number[];
  const apply = vi.fn((next: Candle[], _first: boolean) => {
    bars = next;
  });
  const status = vi.fn();
  const start = (options: Partial<CandleRecoveryOptions> = {}) => {
    const recovery = createCandleRecovery({
      timeframe: "M1",
      getBars: () => bars,
      getLastTickMs: () => 0,
      fetch: async () => {
        runs.push((Date.now() - NOON) / 1000);
        return answer();
      },
      apply,
      status,
      ...options,
    });
    recovery.start();
    return recovery;
  };
  const passSeconds = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

  beforeEach(() => {
    vi.useFakeTimers({ now: NOON });
    bars = [];
    runs = [];
    answer = () => ok(minutes(20));
    apply.mockClear();
    status.mockClear();
  });
  afterEach(() => vi.useRealTimers());

  test("runs every 15 s, and updates the chart only after a change", async () => {
    const recovery = start();
    await passSeconds(29);
    expect(runs).toEqual([0, 15]);
    expect(apply).toHaveBeenCalledTimes(1);
    recovery.dispose();
    await passSeconds(60);
    expect(runs).toHaveLength(2);
  });

  test.each([-60, -8, 8, 60])("no candle counts as invalid if the computer's clock is %i s wrong", async (off) => {
    vi.setSystemTime(NOON + off * 1000);
    serverClock.hear(NOON);
    const data = minutes(20).map(({ time, open, high, low, close }) => [time * 1000, open, high, low, close, 1, 1]);
    vi.stubGlobal("fetch", async () => Response.json({ code: "00000", requestTime: NOON, data }));
    start({ fetch: (count, signal) => fetchBitgetCandlesStrict("BTCUSD", "M1", "spot", count, signal) });
    await passSeconds(0);
    expect(status).toHaveBeenLastCalledWith("ready");
    vi.unstubAllGlobals();
    Object.assign(serverClock, new ForeignClock());
  });

  test.each([
    ["that later runs can't fill removes the bars before the gap", 3000, 1000, 1000],
    ["that a later run can fill removes no bars", 500, 20, 25],
  ])("a gap %s", async (_, age, answered, left) => {
    bars = minutes(5, age);
    answer = () => ok(minutes(answered));
    start();
    await passSeconds(0);
    expect(bars).toHaveLength(left);
    expect(status).toHaveBeenLastCalledWith(left === answered ? "ready" : "gap");
  });

  test("setting the computer's clock back by hours delays no run", async () => {
    start();
    await passSeconds(1);
    vi.setSystemTime(Date.now() - 2 * 3_600_000);
    await passSeconds(15);
    expect(runs).toHaveLength(2);
  });

  test("several requests cause one run, at least 3 s after the last run began", async () => {
    const recovery = start();
    await passSeconds(1);
    recovery.request();
    recovery.request();
    await passSeconds(10);
    expect(runs).toEqual([0, 3]);
  });

  test("each failure makes the pause longer, and a request doesn't shorten the pause", async () => {
    answer = () => failed();
    const recovery = start();
    for (let second = 0; second < 160; second++) {
      recovery.request();
      await passSeconds(1);
    }
    expect(runs).toEqual([0, 5, 15, 35, 75, 135]);
    answer = () => failed(300_000);
    await passSeconds(400);
    expect(runs.slice(6)).toEqual([195, 495]);
  });

  test("if the chart isn't ready, the next attempt still counts as the first", async () => {
    apply.mockImplementationOnce(() => {
      throw new Error("not ready");
    });
    start();
    await passSeconds(6);
    expect(runs).toEqual([0, 5]);
    expect(apply.mock.calls.map(([, first]) => first)).toEqual([true, true]);
    expect(status.mock.calls.flat()).toEqual(["loading", "retrying", "ready"]);
  });

  test.each([
    [25, "ready"],
    [35, "gap"],
  ])("%i s after a minute began, the status without its candle is: %s", async (seconds, expected) => {
    vi.setSystemTime(NOON + seconds * 1000);
    answer = () => ok(minutes(20, 1));
    start();
    await passSeconds(0);
    expect(status).toHaveBeenLastCalledWith(expected);
  });
});
