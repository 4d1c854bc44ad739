import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Tick } from "../../src/page-api/types";
import { priceCheck } from "../../standins/bridge/price-check";
import { setBridgeDataEnabled } from "../state/accounts/bridge-data";
import { installHost } from "../state/test-host";
import { followAccountQuotes } from "./account-quotes";

const subscribeTicks = vi.fn(async () => ({ ok: true }) as never);
let push = (_: Tick) => {};

beforeEach(() => {
  vi.useFakeTimers();
  subscribeTicks.mockClear();
  installHost({
    bridge: {
      subscribeTicks,
      onTick: (listener) => {
        push = listener;
        return () => {};
      },
    },
  });
});
afterEach(() => void vi.useRealTimers());

const row = (symbol: string, name: string) => ({
  symbol,
  account: { connectionId: "a", broker: "A", platform: "mt5", name },
  isAiOnly: false,
  isWatchedByAi: false,
});
const tick = (bid: number, more: Partial<Tick> = {}): Tick => ({
  connection_id: "a",
  symbol: "EURUSD.m",
  bid,
  ask: bid + 1,
  time: 1,
  ...more,
});

test("however fast a price changes, all rows that show it are updated only a few times a second", async () => {
  const take = vi.fn();
  const stop = followAccountQuotes("watchlist", [row("EURUSD", "EURUSD.m"), row("EURUSD.m", "EURUSD.m")], take);
  expect(subscribeTicks.mock.calls).toMatchObject([
    [{ connection_id: "a", symbols: ["EURUSD.m"], priority: "watch", subscriber: "watchlist" }],
  ]);
  for (let bid = 1; bid <= 50; bid++) push(tick(bid));
  for (const ignored of [{ bid: 0 }, { ask: 0 }, { symbol: "X" }, { connection_id: "b" }]) push(tick(99, ignored));
  expect(take).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1000);
  expect(take).toHaveBeenCalledOnce();
  expect(take.mock.calls[0]?.[0]).toMatchObject([
    { symbol: "EURUSD", bid: 50, ask: 51, isOld: false },
    { symbol: "EURUSD.m", bid: 50, ask: 51 },
  ]);
  push(tick(60));
  stop();
  await vi.advanceTimersByTimeAsync(1000);
  expect(take).toHaveBeenCalledOnce();
  expect(subscribeTicks).toHaveBeenLastCalledWith(expect.objectContaining({ symbols: [] }));
});

test("a price that the server only repeats doesn't count as new", async () => {
  const take = vi.fn();
  followAccountQuotes("watchlist", [row("EURUSD", "EURUSD.m")], take);
  const relay = async (bid: number) => {
    push(tick(bid, { time: null }));
    await vi.advanceTimersByTimeAsync(1000);
  };
  for (const bid of [5, 5, 6, 6]) await relay(bid);
  expect(take.mock.calls.flat(2)).toMatchObject([
    { bid: 5, isOld: true },
    { bid: 6, isOld: false },
  ]);
});

test("the row of a closed market starts with the last price that the server knows", async () => {
  let isOpen = false;
  const told = () => ({
    connectionId: "a",
    platform: "mt5",
    status: "connected",
    ticks: [{ symbol: "EURUSD.m", bid: 5, ask: 6 }],
    kursfrischeServer: priceCheck([{ symbol: "EURUSD.m", isHeld: false, isOpen }], Date.now()),
  });
  const fetch = async () => ({ status: 200, ok: true, data: { connections: [told()] } });
  installHost({ api: { fetch }, bridge: { subscribeTicks, onTick: () => () => {} } });
  setBridgeDataEnabled(true);
  const take = vi.fn();
  const stop = followAccountQuotes("watchlist", [row("EURUSD", "EURUSD.m")], take);
  await vi.advanceTimersByTimeAsync(3000);
  expect(take.mock.lastCall).toMatchObject([[{ bid: 5, ask: 6, isOld: true, rests: true }]]);
  isOpen = true;
  await vi.advanceTimersByTimeAsync(3000);
  expect(take.mock.lastCall).toMatchObject([[{ bid: 5, isOld: true, rests: false }]]);
  stop();
  setBridgeDataEnabled(false);
});

test("a row without pushed prices loads the account's last price, and again after a long silence", async () => {
  let bid = 5;
  const tick = vi.fn(async () => ({ ok: true as const, result: { bid, ask: bid + 1 } }));
  installHost({ bridge: { subscribeTicks, onTick: () => () => {}, tick } });
  const take = vi.fn();
  const stop = followAccountQuotes("watchlist", [row("USOIL", "USOIL.m")], take);
  await vi.advanceTimersByTimeAsync(1000);
  expect(take.mock.calls).toMatchObject([[[{ symbol: "USOIL", bid: 5, ask: 6, isOld: true }]]]);
  bid = 7;
  await vi.advanceTimersByTimeAsync(300_000);
  expect(tick).toHaveBeenCalledOnce();
  // The computer sleeps for a night.
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  await vi.advanceTimersByTimeAsync(61_000);
  expect(take.mock.lastCall).toMatchObject([[{ bid: 7, isOld: true }]]);
  await vi.advanceTimersByTimeAsync(300_000);
  expect(tick).toHaveBeenCalledTimes(2);
  stop();
});
