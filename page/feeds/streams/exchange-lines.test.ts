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
  "when %s closes a connection as announced, no trade is missing or reported twice",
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
    // There was no gap, so the subscriber isn't told to load missing trades.
    expect(opened).toHaveBeenCalledTimes(1);
  },
);

test("if no new connection can be opened, the old one is used, and its close is reported as a gap", async () => {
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

test("an order book stays current when its connection is replaced", async () => {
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

/** Returns the exchange's own order book, in the terminal's format. */
function ownBook(): Record<"bids" | "asks", BookLevel[]> {
  const { data } = network.exchanges.okx.read(BOOK_URL).body as { data: [Record<"bids" | "asks", string[][]>] };
  const sideOf = (levels: string[][]) =>
    levels.map(([price, size]) => ({ price: Number(price), volume: Number(size) }));
  return { bids: sideOf(data[0].bids), asks: sideOf(data[0].asks) };
}

test.each([true, false])(
  "the book equals the exchange's own (the channel starts with the whole book: %s)",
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
      // While the market rests, OKX only confirms once a minute that the book hasn't changed.
      async () => {
        market.halt("BTCUSD", true);
        await pass(70_000);
        market.halt("BTCUSD", false);
      },
    ]) {
      await trouble();
      await pass(12_000);
      // Stop the market, so that both books can be compared.
      market.halt("BTCUSD", true);
      await pass(500);
      const { bids, asks } = ownBook();
      expect(bids.length).toBe(400);
      expect(book).toMatchObject({ bids, asks });
      book = undefined;
      market.halt("BTCUSD", false);
    }
    // A lost change costs one request. If the channel doesn't start with the whole book, each of the two connections
    // costs another request.
    expect(network.requests).toHaveLength(beginWhole ? 1 : 3);
    expect(network.opened).toBe(2);
    expect(silent).not.toHaveBeenCalled();
    // OKX no longer confirms the book. The connection still works, but the book must not be used any more.
    okx.sockets.silent = true;
    await pass(120_000);
    expect(silent).toHaveBeenCalledTimes(1);
  },
);
