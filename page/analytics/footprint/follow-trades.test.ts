import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { subscribeTrades } from "../../feeds/streams/subscribe";
import type { MarketTrade } from "../../feeds/streams/trades";
import { marketHistoryApi } from "../../state/server/market-history-routes";
import { followTrades } from "./follow-trades";
import { Footprints } from "./footprints";

vi.mock("../../feeds/streams/subscribe", () => ({ subscribeTrades: vi.fn(async () => () => {}) }));

beforeEach(() => vi.useFakeTimers({ now: 1_800_000_000_000 }));
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each([1000, 40_000])(
  "of %i trades that were heard while the records were away, none counts twice",
  async (count) => {
    const heard: MarketTrade[] = [];
    let isAway = true;
    vi.spyOn(marketHistoryApi, "trades").mockImplementation(async (_symbol, _source, from, to, limit = 0) => {
      if (isAway) throw { status: 503, message: "away" };
      const rows = heard.filter(({ ts }) => ts >= from && ts <= to).slice(-limit);
      return { ok: true, trades: rows.reverse().map(({ price: p, size: v, ts, side }) => ({ p, v, ts, side })) };
    });
    const footprints = new Footprints("H1");
    const stop = followTrades("BTCUSD", "binance", footprints);
    const hear = vi.mocked(subscribeTrades).mock.lastCall?.[1];
    const begin = Date.now();
    for (let at = 0; at < count; at++) {
      const trade = { symbol: "BTCUSD", tradeId: `${at}`, price: 100, size: 1, side: "buy", ts: begin + at } as const;
      heard.push(trade);
      hear?.(trade);
    }
    await vi.advanceTimersByTimeAsync(60_000);
    isAway = false;
    await vi.advanceTimersByTimeAsync(60_000);
    stop();
    const time = Math.floor(begin / 3_600_000) * 3600;
    const bar = { time, open: 100, high: 101, low: 99, close: 100 };
    expect(footprints.of(bar, 10, 3)?.totalDelta).toBe(count);
  },
);
