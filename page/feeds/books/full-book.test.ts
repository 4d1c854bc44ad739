// @vitest-environment node
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WorldClock } from "../../../standins/clock";
import { InstantNetwork } from "../../../standins/exchanges/instant-network";
import type { Venue } from "../../../standins/exchanges/venue";
import type { PriceProcess } from "../../../standins/market";
import { type DepthSnapshot, parseDepthSnapshot } from "./depth-records";
import { hasFullBook, subscribeFullBook } from "./full-book";
import type { FullBookSnapshot } from "./full-book-stream";

const MINUTE = 60_000;
const DEPTH_URL = "https://binance.test/api/v3/depth?symbol=BTCUSDT&limit=5000";
const refused = () => new Response("", { status: 503 });
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

// Simulating an hour takes longer than the default time limit if the machine is busy.
vi.setConfig({ testTimeout: 120_000 });

let clock: WorldClock;
let market: PriceProcess;
let binance: Venue;
/** Ends the test's subscription. A failed test would otherwise leave the subscription running in the next test. */
let stop: (() => void) | undefined;
let network: InstantNetwork;

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 7, 12) });
  network = new InstantNetwork();
  ({ clock, market } = network);
  ({ binance } = network.exchanges);
  // Slow the market down to a change every two seconds, which is enough for these tests.
  clock.speed(0.05);
  for (const [name, value] of Object.entries(network.globals)) vi.stubGlobal(name, value);
});
afterEach(() => {
  stop?.();
  stop = undefined;
  clock.end();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Returns the book's levels within the price range of a snapshot. Further away, the book may contain old levels. */
function within({ bids, asks }: DepthSnapshot, book: FullBookSnapshot) {
  const prices = [...bids, ...asks].map(([price]) => price);
  const [low, high] = [Math.min(...prices), Math.max(...prices)];
  const sideOf = (levels: ReadonlyMap<number, number>) =>
    [...levels].filter(([price]) => price >= low && price <= high).sort(([first], [second]) => first - second);
  return { bids: sideOf(book.bids).reverse(), asks: sideOf(book.asks) };
}

test("after an hour of lost messages, outages and price jumps, every level equals the exchange's own", async () => {
  let book: FullBookSnapshot | undefined;
  stop = subscribeFullBook("BTCUSD", (next) => {
    book = next;
  });
  const troubles: (() => Promise<void> | void)[] = [
    () => {},
    () => binance.loseMessage(),
    () => binance.dropSockets(),
    async () => {
      network.refusal = refused;
      binance.dropSockets();
      await pass(7000);
      network.refusal = undefined;
    },
    async () => {
      binance.sockets.silent = true;
      await pass(50_000);
      binance.sockets.silent = false;
    },
    // While the connection is down, the price jumps far away from the old book, up or down.
    async () => {
      network.isDown = true;
      binance.dropSockets();
      await pass(40_000);
      market.move("BTCUSD", (market.quote("BTCUSD")?.last as number) > 100_000 ? -50_000 : 50_000);
      network.isDown = false;
    },
  ];
  await pass(2000);
  for (let round = 0; round < 30; round++) {
    await troubles[round % troubles.length]?.();
    clock.set(clock.now() + 2 * MINUTE);
    book = undefined;
    await pass(12_000);
    // Halt the market until the page has received the last change, because a snapshot can be newer than that.
    market.halt("BTCUSD", true);
    await pass(4000);
    const own = parseDepthSnapshot(binance.read(DEPTH_URL).body) as DepthSnapshot;
    market.halt("BTCUSD", false);
    if (!book) throw new Error(`No book after trouble ${round % troubles.length}`);
    const { bids, asks } = within(own, book);
    expect(bids).toEqual(own.bids);
    expect(asks).toEqual(own.asks);
    const best = [
      Math.max(...(book as FullBookSnapshot).bids.keys()),
      Math.min(...(book as FullBookSnapshot).asks.keys()),
    ];
    expect(best).toEqual([own.bids[0]?.[0], own.asks[0]?.[0]]);
  }
});

test("no book is passed on while there is no connection", async () => {
  const listener = vi.fn();
  stop = subscribeFullBook("BTCUSD", listener);
  await pass(3000);
  expect(listener).toHaveBeenCalled();
  network.isDown = true;
  binance.dropSockets();
  await pass(0);
  listener.mockClear();
  await pass(10 * MINUTE);
  expect(listener).not.toHaveBeenCalled();
  network.isDown = false;
  await pass(21_000);
  expect(listener).toHaveBeenCalled();
});

test("a missing snapshot is requested again, less and less often", async () => {
  network.refusal = null;
  const listener = vi.fn();
  stop = subscribeFullBook("BTCUSD", listener);
  await pass(9000);
  expect(network.requests.length).toBe(1);
  network.refusal = refused;
  await pass(MINUTE);
  expect(network.requests.length).toBeGreaterThan(2);
  expect(network.requests.length).toBeLessThan(6);
  network.refusal = undefined;
  await pass(MINUTE / 2);
  expect(listener).toHaveBeenCalled();
});

test("subscribers share one connection, which closes with the last subscription", async () => {
  const [first, second] = [vi.fn(), vi.fn()];
  const ending = new AbortController();
  const stopFirst = subscribeFullBook("BTCUSD", first, ending.signal);
  const stopSecond = subscribeFullBook("BTCUSD", second);
  await pass(2000);
  expect(network.opened).toBe(1);
  stopFirst();
  stopFirst();
  ending.abort();
  first.mockClear();
  second.mockClear();
  await pass(2000);
  expect(first).not.toHaveBeenCalled();
  expect(second).toHaveBeenCalled();
  stopSecond();
  clock.end();
  await pass(0);
  expect(vi.getTimerCount()).toBe(0);
  subscribeFullBook("SOLUSD", first)();
  expect(hasFullBook("SOLUSD")).toBe(false);
  expect(network.opened).toBe(1);
});

// This must be the last test, because the page remembers the exchange's pause until it is reloaded.
test("after too many requests, no snapshot is requested until the exchange's pause is over", async () => {
  while (binance.read(DEPTH_URL).status !== 429);
  const listeners = ["BTCUSD", "ETHUSD"].map((symbol) => {
    const listener = vi.fn();
    const end = subscribeFullBook(symbol, listener);
    const endBefore = stop;
    stop = () => {
      end();
      endBefore?.();
    };
    return listener;
  });
  await pass(59_000);
  expect(network.requests.length).toBeLessThan(3);
  await pass(10_000);
  for (const listener of listeners) expect(listener).toHaveBeenCalled();
});
