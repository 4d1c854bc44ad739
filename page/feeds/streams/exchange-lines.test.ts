// @vitest-environment node
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { InstantNetwork } from "../../../standins/exchanges/instant-network";
import { tradesBetween } from "../../../standins/market/tape";
import type { BookLevel, BookSnapshot } from "./books";
import { type FeedExchange, subscribeOrderBook, subscribeTrades } from "./subscribe";

const BOOK_URL = "https://okx.test/api/v5/market/books?instId=BTC-USDT&sz=400";
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

let network: InstantNetwork;
let ending: AbortController;

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 7, 12) });
  network = new InstantNetwork();
  ending = new AbortController();
  for (const [name, value] of Object.entries(network.globals)) vi.stubGlobal(name, value);
});
afterEach(() => {
  ending.abort();
  network.clock.end();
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
    const from = network.clock.now() + 1;
    heard.length = 0;
    const close = network.exchanges[exchange].announceUpgrade();
    await pass(5000);
    close();
    await pass(20_000);
    const made = tradesBetween(network.market, "BTCUSD", from, network.clock.now()).map(({ id }) => String(id));
    expect(made.length).toBeGreaterThan(50);
    expect(heard).toEqual(made);
    expect(network.opened).toBe(2);
    // Nothing has to be asked for.
    expect(opened).toHaveBeenCalledTimes(1);
  },
);

test("while an announced successor can't be had, the old line serves on, and its end is a break like any other", async () => {
  const trades = vi.fn();
  const missed = vi.fn();
  await subscribeTrades("BTCUSD", trades, ending.signal, "okx", "spot", missed);
  await pass(1000);
  const close = network.exchanges.okx.announceUpgrade();
  network.isDown = true;
  await pass(5000);
  trades.mockClear();
  await pass(2000);
  expect(trades).toHaveBeenCalled();
  expect(missed).toHaveBeenCalledTimes(1);
  close();
  await pass(1000);
  expect(missed).toHaveBeenCalledTimes(2);
  network.isDown = false;
  trades.mockClear();
  await pass(31_000);
  expect(trades).toHaveBeenCalled();
  expect(missed).toHaveBeenCalledTimes(3);
});

test("a book goes on from its new line", async () => {
  const books = vi.fn();
  const silent = vi.fn();
  await subscribeOrderBook("BTCUSD", "50", books, ending.signal, "okx", "spot", silent);
  await pass(6000);
  const close = network.exchanges.okx.announceUpgrade();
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

/** What the exchange itself has, as the terminal would show it. */
function ownBook(): Record<"bids" | "asks", BookLevel[]> {
  const { data } = network.exchanges.okx.read(BOOK_URL).body as { data: [Record<"bids" | "asks", string[][]>] };
  const sideOf = (levels: string[][]) =>
    levels.map(([price, size]) => ({ price: Number(price), volume: Number(size) }));
  return { bids: sideOf(data[0].bids), asks: sideOf(data[0].asks) };
}

test.each([true, false])(
  "the book is the exchange's own, whether its channel begins with it (%s) or not",
  async (beginWhole) => {
    const { market, exchanges } = network;
    const { okx } = exchanges;
    okx.books.beginWhole = beginWhole;
    let book: BookSnapshot | undefined;
    const take = (next: BookSnapshot) => {
      book = next;
    };
    const silent = vi.fn();
    await subscribeOrderBook("BTCUSD", "50", take, ending.signal, "okx", "spot", silent);
    for (const trouble of [
      () => {},
      () => okx.loseMessage(),
      () => okx.dropSockets(),
      () => okx.books.renumber(),
      // The exchange tells but once a minute that nothing has changed.
      async () => {
        market.halt("BTCUSD", true);
        await pass(70_000);
        market.halt("BTCUSD", false);
      },
    ]) {
      await trouble();
      await pass(12_000);
      // Nothing changes any more, so that both can be compared.
      market.halt("BTCUSD", true);
      await pass(500);
      const { bids, asks } = ownBook();
      expect(bids.length).toBe(400);
      expect(book).toMatchObject({ bids, asks });
      book = undefined;
      market.halt("BTCUSD", false);
    }
    // A lost change costs one request, a channel that doesn't begin with the book one for each line.
    expect(network.requests).toHaveLength(beginWhole ? 1 : 3);
    expect(network.opened).toBe(2);
    expect(silent).not.toHaveBeenCalled();
    // Not even that is told: the line lives, but the book is nobody's any more.
    okx.sockets.silent = true;
    await pass(120_000);
    expect(silent).toHaveBeenCalledTimes(1);
  },
);
