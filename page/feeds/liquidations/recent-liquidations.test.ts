/*
 * Runs the polling of recorded liquidations against a fake server and a fake clock, through a
 * first load, an overlapping refresh and a long sleep.
 */
import { expect, test, vi } from "vitest";
import { marketHistoryApi } from "../../state/server/market-history-routes";
import type { LiquidationPoint } from "./liquidations";
import { followRecentLiquidations } from "./recent-liquidations";

const HOUR = 3_600_000;

test("liquidations missed while the computer slept are loaded from the server, and none appears twice", async () => {
  const start = Date.UTC(2026, 0, 5, 12);
  vi.useFakeTimers({ now: start });
  // At the start, the first entry is older than the 6-hour window and the last is still in the
  // future, so two remain.
  const recorded = [start - 7 * HOUR, start - 5 * HOUR, start - 1, start + 8.5 * HOUR];
  const ask = vi.spyOn(marketHistoryApi, "liquidations").mockImplementation(async (_, from, to) => ({
    ok: true,
    events: recorded
      .filter((ts) => ts >= from && ts <= to)
      .map((ts) => ({ instId: "BONK-USDT-SWAP", ts, price: 1, side: "long" as const, notionalUsdt: 1 })),
  }));
  let points: readonly LiquidationPoint[] = [];
  const stop = followRecentLiquidations("1000BONKUSD", (next) => {
    points = next;
  });
  const times = () => points.map(({ ts }) => ts);
  await vi.advanceTimersByTimeAsync(0);
  expect(times()).toEqual([start - 5 * HOUR, start - 1]);
  // The second request begins 2 minutes before the newest known entry and returns it again. The
  // known copy is dropped first, so it appears once.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(times()).toEqual([start - 5 * HOUR, start - 1]);
  // The server records the swap under the name of the single coin.
  expect(ask.mock.lastCall?.[0]).toBe("BONKUSD");
  expect(ask.mock.lastCall?.[1]).toBeGreaterThan(start - HOUR);

  // Moves the clock without firing timers, as sleep does. The window then begins after both old
  // entries.
  vi.setSystemTime(start + 9 * HOUR);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(times()).toEqual([start + 8.5 * HOUR]);
  stop();
  vi.useRealTimers();
});
