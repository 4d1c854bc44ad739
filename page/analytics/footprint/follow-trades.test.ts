import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { subscribeTrades } from "../../feeds/streams/subscribe";
import type { MarketTrade } from "../../feeds/streams/trades";
import { marketHistoryApi, type RecordedTrade } from "../../state/server/market-history-routes";
import { followTrades } from "./follow-trades";
import { Footprints } from "./footprints";
import { loadTrades } from "./trade-records";

vi.mock("../../feeds/streams/subscribe", () => ({ subscribeTrades: vi.fn(async () => () => {}) }));

const START = Date.UTC(2027, 0, 15, 8, 40, 30);
const MINUTE = 60_000;

/** Returns the simulated trades of a period: one trade, or two equal trades, every quarter of a second. */
function tradesBetween(from: number, to: number): MarketTrade[] {
  const trades: MarketTrade[] = [];
  for (let ts = Math.ceil(from / 250) * 250; ts < to; ts += 250) {
    const trade = { symbol: "BTCUSD", price: 100 + (ts % 7), size: 1, side: ts % 3 ? "buy" : "sell", ts } as const;
    for (let at = 0; at <= (ts / 250) % 2; at++) trades.push({ ...trade, tradeId: `${ts}-${at}` });
  }
  return trades;
}

interface Records {
  /** The interval at which the records receive new trades, in ms. */
  every?: number;
  inSeconds?: boolean;
  /** The records contain only the trades from `since` until `until`. */
  since?: number;
  until?: number;
}

let isAway = false;
let records: Records = {};
let questions = 0;

beforeEach(() => {
  vi.useFakeTimers({ now: START });
  [isAway, records, questions] = [false, {}, 0];
  vi.spyOn(marketHistoryApi, "trades").mockImplementation(async (_symbol, _source, from, to, limit = 0) => {
    questions++;
    if (isAway) throw { status: 503, message: "away" };
    const { every = 1, inSeconds = false, since = 0, until = Number.POSITIVE_INFINITY } = records;
    const told = Math.floor(Date.now() / every) * every;
    const end = Math.min(to + 1, told, until);
    const rows: RecordedTrade[] = tradesBetween(Math.max(since, from, end - limit * 250), end).map(
      ({ price: p, size: v, side, ts }) => ({ p, v, side, ts: inSeconds ? Math.floor(ts / 1000) * 1000 : ts }),
    );
    return { ok: true, trades: rows.slice(-limit) };
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Starts `followTrades`. `listen` simulates a connected stream, which delivers all trades. */
function follow(timeframe: string) {
  const footprints = new Footprints(timeframe);
  const end = followTrades("BTCUSD", "binance", footprints);
  const [, hear, , , , onGap] = vi.mocked(subscribeTrades).mock.lastCall ?? [];
  const listen = async (ms: number) => {
    onGap?.();
    for (const until = Date.now() + ms; Date.now() < until; ) {
      const last = Date.now();
      await vi.advanceTimersByTimeAsync(300);
      for (const trade of tradesBetween(last, Date.now())) hear?.(trade);
    }
  };
  /** Returns the volume shown in a bar, the volume that was really traded, and the period reported as missing. */
  const look = (time: number, length: number) => {
    footprints.publish();
    const bar = { time: time / 1000, open: 100, high: 110, low: 90, close: 100 };
    const shown = footprints.of(bar, 10, 3);
    return {
      isWhole: footprints.wholeOf(bar, 10, 3) !== null,
      shown: shown?.buckets.reduce((sum, { volume }) => sum + volume, 0) ?? 0,
      traded: tradesBetween(time, Math.min(Date.now(), time + length)).length,
      missing: footprints.missingIn(time / 1000),
    };
  };
  return { end, listen, look };
}

const minuteOf = (ms: number) => Math.floor(ms / MINUTE) * MINUTE;

test.each<[string, Records]>([
  ["to the millisecond", {}],
  ["in whole seconds", { inSeconds: true }],
  ["once a minute, in whole seconds", { inSeconds: true, every: MINUTE }],
])("with trades recorded %s, each trade counts once, even if the stream was interrupted", async (_, kind) => {
  records = kind;
  const { end, listen, look } = follow("M1");
  await listen(100_300);
  await vi.advanceTimersByTimeAsync(20_400);
  // The stream comes back, but breaks again at once.
  for (const ms of [600, 300, 900]) {
    await listen(ms);
    await vi.advanceTimersByTimeAsync(300);
  }
  await listen(150_000);
  end();
  for (let time = minuteOf(START) - 59 * MINUTE; time < Date.now(); time += MINUTE) {
    const { shown, traded, missing } = look(time, MINUTE);
    expect([new Date(time).toISOString(), shown, missing]).toEqual([new Date(time).toISOString(), traded, null]);
  }
});

test("while requests for recorded trades fail, the pauses get longer, and afterwards no trade counts twice", async () => {
  isAway = true;
  const { end, listen, look } = follow("H1");
  await listen(10 * MINUTE);
  expect(questions).toBeLessThan(25);
  const begin = Math.floor(START / 3_600_000) * 3_600_000;
  expect(look(begin, 60 * MINUTE).missing).toEqual({ from: begin / 1000, to: START / 1000 + 1 });
  isAway = false;
  await listen(2 * MINUTE);
  end();
  const { shown, traded, missing } = look(begin, 60 * MINUTE);
  expect([shown, missing]).toEqual([traded, null]);
});

test("without a live stream, the records alone fill the footprint", async () => {
  const { end, look } = follow("M1");
  await vi.advanceTimersByTimeAsync(3 * MINUTE);
  end();
  const running = minuteOf(Date.now());
  const { shown, traded, missing } = look(running - MINUTE, MINUTE);
  expect([shown, missing]).toEqual([traded, null]);
  expect(look(running, MINUTE).missing?.to).toBe(Number.POSITIVE_INFINITY);
});

test("a long candle is complete if a few pages of records cover it, otherwise the missing period is known", async () => {
  const { end, listen, look } = follow("H4");
  await listen(5000);
  const four = Date.UTC(2027, 0, 15, 8);
  expect(look(four, 240 * MINUTE)).toMatchObject({ missing: null });
  end();

  const long = follow("D1");
  await long.listen(5000);
  const midnight = Date.UTC(2027, 0, 15);
  const { shown, missing } = long.look(midnight, 1440 * MINUTE);
  expect(missing?.from).toBe(midnight / 1000);
  expect(missing?.to).toBeGreaterThan(midnight / 1000);
  expect(shown).toBe(tradesBetween((missing?.to ?? 0) * 1000, Date.now()).length);
  long.end();
});

test("a candle that the records cover only in part isn't complete, even after its end", async () => {
  records = { since: START - 10 * MINUTE };
  const { end, listen, look } = follow("M15");
  await listen(15 * MINUTE);
  end();
  const before = Date.UTC(2027, 0, 15, 8, 30);
  expect(look(before, 15 * MINUTE)).toMatchObject({ isWhole: false, missing: { to: START / 1000 - 600 } });
  expect(look(before + 15 * MINUTE, 15 * MINUTE)).toMatchObject({ isWhole: true, missing: null });
});

test("a candle that was interrupted by the computer's sleep stays incomplete if the records don't reach back to it", async () => {
  const { end, listen, look } = follow("M1");
  await listen(10_000);
  const before = minuteOf(Date.now());
  const woken = Date.now() + 300 * MINUTE;
  vi.setSystemTime(woken);
  records = { since: woken - 10 * MINUTE };
  await listen(5000);
  end();
  expect(look(before, MINUTE).missing?.from).toBe(START / 1000 + 10);
  const { shown, traded, missing } = look(minuteOf(woken) - 5 * MINUTE, MINUTE);
  expect([shown, missing]).toEqual([traded, null]);
});

test("if the server's records end before a gap, the exchange's trades fill the gap", async () => {
  const gap = { from: START / 1000, to: START / 1000 + 60, pages: 0 };
  records = { until: START - 5000 };
  const fill = { symbol: "BTCUSDT", tradeId: "1151762928807395329", price: "73240.07", size: "0.057852", side: "Buy" };
  const row = (second: number) => ({ ...fill, ts: String(START + second * 1000) });
  vi.stubGlobal("fetch", async (url: string) => {
    const data = url.includes("idLessThan") ? [] : [row(40), row(20), row(-10)];
    return Response.json({ code: "00000", msg: "success", requestTime: START + 100_000, data });
  });
  const told = await loadTrades("BTCUSD", "bitget", gap, new AbortController().signal);
  vi.unstubAllGlobals();
  expect(told).toMatchObject({ to: gap.from + 40, trades: [{ side: "buy", size: 0.057852 }, {}, {}] });
});
