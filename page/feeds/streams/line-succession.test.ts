// @vitest-environment node
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createClock, type WorldClock } from "../../../standins/clock";
import { createExchanges, type Exchanges } from "../../../standins/exchanges";
import { InstantNetwork } from "../../../standins/exchanges/instant-network";
import { createMarket, type PriceProcess } from "../../../standins/market";
import { tradesBetween } from "../../../standins/market/tape";
import { type FeedExchange, subscribeOrderBook, subscribeTrades } from "./subscribe";

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

let clock: WorldClock;
let market: PriceProcess;
let exchanges: Exchanges;
let network: InstantNetwork;
let ending: AbortController;

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 7, 12) });
  clock = createClock();
  market = createMarket({ seed: 3, clock });
  exchanges = createExchanges({ clock, market });
  network = new InstantNetwork(exchanges);
  ending = new AbortController();
  const globals = { ...network.globals, window: new EventTarget() };
  for (const [name, value] of Object.entries(globals)) vi.stubGlobal(name, value);
});
afterEach(() => {
  ending.abort();
  clock.end();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each<FeedExchange>(["okx", "binance"])(
  "%s closes a line that it has announced to close, and no trade is missing or told twice",
  async (exchange) => {
    const heard: string[] = [];
    const opened = vi.fn();
    const take = ({ tradeId }: { tradeId: string }) => heard.push(tradeId);
    await subscribeTrades("BTCUSD", take, ending.signal, exchange, "spot", opened);
    await pass(1000);
    const from = clock.now() + 1;
    heard.length = 0;
    const close = exchanges[exchange].announceUpgrade();
    await pass(5000);
    close();
    await pass(20_000);
    const made = tradesBetween(market, "BTCUSD", from, clock.now()).map(({ id }) => String(id));
    expect(made.length).toBeGreaterThan(50);
    expect(heard).toEqual(made);
    expect(network.opened).toBe(2);
    // Nothing has to be asked for.
    expect(opened).toHaveBeenCalledTimes(1);
  },
);

test("while an announced successor can't be had, the old line serves on, and its end is a break like any other", async () => {
  const trades = vi.fn();
  const opened = vi.fn();
  await subscribeTrades("BTCUSD", trades, ending.signal, "okx", "spot", opened);
  await pass(1000);
  const close = exchanges.okx.announceUpgrade();
  network.isDown = true;
  await pass(5000);
  trades.mockClear();
  await pass(2000);
  expect(trades).toHaveBeenCalled();
  close();
  await pass(1000);
  network.isDown = false;
  trades.mockClear();
  await pass(31_000);
  expect(trades).toHaveBeenCalled();
  expect(opened).toHaveBeenCalledTimes(2);
});

test("a book goes on from its new line", async () => {
  const books = vi.fn();
  const silent = vi.fn();
  await subscribeOrderBook("BTCUSD", "50", books, ending.signal, "okx", "spot", silent);
  await pass(1000);
  const close = exchanges.okx.announceUpgrade();
  await pass(3000);
  close();
  for (let second = 0; second < 5; second++) {
    books.mockClear();
    await pass(1000);
    expect(books).toHaveBeenCalled();
  }
  expect(network.opened).toBe(2);
  expect(silent).not.toHaveBeenCalled();
});
