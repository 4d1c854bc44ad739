// @vitest-environment node
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { liquidate } from "../../standins/market/tape";
import { startWorld, type World } from "../../standins/world";
import { pageGlobals } from "../../standins/world-client";
import { clearCryptoCatalogue, setCryptoCatalogue } from "../state/accounts/symbols/crypto-catalogue";
import { isSoundBar } from "../state/prices/candles";
import type { Candle } from "../state/types";
import { subscribeFullBook } from "./books/full-book";
import type { FullBookSnapshot } from "./books/full-book-stream";
import { hasCandleGap } from "./chart-data/candle-gaps";
import { createCandleRecovery } from "./chart-data/candle-recovery";
import type { LiquidationEvent } from "./liquidations/liquidation-stream";
import { subscribeLiquidations } from "./liquidations/liquidations";
import { fetchBitgetCandlesStrict } from "./rest/bitget-strict-candles";
import {
  fetchBinanceCandles,
  fetchBitgetHistoryCandles,
  fetchCandlesWithSource,
  fetchOlderCandles,
} from "./rest/candles";
import { fetchPairQuote, fetchQuotesBatch } from "./rest/quotes";
import { fetchServerHistory } from "./rest/server-history";
import { type BitgetPriceTick, BitgetTickerStream } from "./streams/bitget-ticker";
import type { BookSnapshot } from "./streams/books";
import { type FeedExchange, subscribeOrderBook, subscribeTrades } from "./streams/subscribe";
import type { MarketTrade } from "./streams/trades";

let world: World;
const ends: (() => void)[] = [];

beforeAll(async () => {
  world = await startWorld({ seed: 11 });
  for (const [name, value] of Object.entries(pageGlobals(world))) vi.stubGlobal(name, value);
});
afterEach(() => {
  for (const end of ends.splice(0)) end();
});
afterAll(() => world.stop());

const signal = new AbortController().signal;
const coinPrice = () => world.market.quote("BTCUSD")?.last ?? 0;
const isNear = (price: number) => Math.abs(price / coinPrice() - 1) < 0.01;

test.each(["spot", "usdt-futures"] as const)("the %s ticker brings the market's price", async (market) => {
  const tick = await new Promise<BitgetPriceTick>((resolve) => {
    const stream = new BitgetTickerStream("BTCUSD", market).onPrice(resolve);
    ends.push(() => stream.disconnect());
    stream.connect();
  });
  expect(tick).toMatchObject({ symbol: "BTCUSD", marketType: market });
  expect(isNear(tick.last)).toBe(true);
  expect(tick.bid).toBeLessThan(tick.ask);
});

const venues: [FeedExchange, "spot" | "futures"][] = [
  ["bitget", "spot"],
  ["bitget", "futures"],
  ["binance", "spot"],
  ["okx", "spot"],
  ["okx", "futures"],
];

test.each(venues)("trades and books of %s %s have sizes in coins and the market's prices", async (exchange, market) => {
  const trade = new Promise<MarketTrade>((resolve) => {
    void subscribeTrades("BTCUSD", resolve, signal, exchange, market).then((end) => ends.push(end));
  });
  const book = new Promise<BookSnapshot>((resolve) => {
    void subscribeOrderBook("BTCUSD", "50", resolve, signal, exchange, market).then((end) => ends.push(end));
  });
  const { bids, asks } = await book;
  expect(bids[0]?.price).toBeLessThan(asks[0]?.price ?? 0);
  expect(bids[1]?.price).toBeLessThan(bids[0]?.price ?? 0);
  expect(isNear(bids[0]?.price ?? 0)).toBe(true);
  const { price, size, ts } = await trade;
  expect(isNear(price)).toBe(true);
  expect(size).toBeLessThan(100);
  expect(Math.abs(Date.now() - ts)).toBeLessThan(5000);
});

test("the full order book and the liquidations arrive", async () => {
  const book = new Promise<FullBookSnapshot>((resolve) => {
    ends.push(subscribeFullBook("BTCUSD", resolve));
  });
  const { mid, levelCount } = await book;
  expect(isNear(mid ?? 0)).toBe(true);
  expect(levelCount).toBeGreaterThan(1000);
  const event = await new Promise<LiquidationEvent>((resolve) => {
    const onlyLarge = (event: LiquidationEvent) => event.qty === 55 && resolve(event);
    void subscribeLiquidations(onlyLarge, signal).then((end) => ends.push(end));
    // A liquidation is sent only to current subscribers, so create new ones until the subscription is ready.
    const timer = setInterval(() => liquidate(world.market, "BTCUSD", { side: "short", size: 55 }), 500);
    ends.push(() => clearInterval(timer));
  });
  expect(event).toMatchObject({ instId: "BTC-USDT-SWAP", side: "short" });
  expect(isNear((event.notionalUsdt ?? 0) / 55)).toBe(true);
});

test("every way to load candles returns the same candles, and pages join without a gap", async () => {
  const strict = await fetchBitgetCandlesStrict("BTCUSD", "H1", "usdt-futures", 450, signal);
  expect(strict.candles).toHaveLength(450);
  const end = (strict.candles.at(-10) as Candle).time * 1000;
  const paged = await fetchBitgetHistoryCandles("BTCUSD", "H1", 300, signal, end, "usdt-futures");
  expect(paged).toEqual(strict.candles.slice(-310, -10));
  const binance = await fetchBinanceCandles("BTCUSD", "H1", 300, signal, end - 1);
  expect(binance).toEqual(paged);
});

test("older candles load back to the start of the history, without a gap between two pages", async () => {
  const spot = await fetchOlderCandles("BTCUSD", "W1", "bitget", Date.now(), 1000, signal);
  const futures = await fetchOlderCandles("BTCUSD", "W1", "bitget", Date.now(), 1000, signal, "usdt-futures");
  expect(spot?.length).toBeGreaterThan(200);
  // Leave out the newest candle: it is still running, so it has changed between the two requests.
  expect(futures?.slice(0, -1)).toEqual(spot?.slice(0, -1));
  expect(spot?.at(-1)?.time).toBeGreaterThan(Date.now() / 1000 - 8 * 86_400);

  const quarters = (await fetchBitgetCandlesStrict("BTCUSD", "M15", "spot", 200, signal)).candles;
  const midnight = quarters.findIndex(({ time }) => time % 86_400 === 0);
  for (const source of ["bitget", "binance"]) {
    const before = (quarters[midnight + 96] as Candle).time * 1000;
    const older = await fetchOlderCandles("BTCUSD", "M15", source, before, 96, signal);
    expect(older?.slice(-96)).toEqual(quarters.slice(midnight, midnight + 96));
  }
});

test("a single invalid candle makes the whole answer an error", async () => {
  const { data } = world.exchanges.bitget;
  data.badCandle = true;
  expect(await fetchBitgetCandlesStrict("BTCUSD", "M1", "spot", 20, signal)).toMatchObject({ status: "error" });
  data.badCandle = false;
});

test("the next recovery run loads a candle that was missing", async () => {
  const { data } = world.exchanges.bitget;
  data.missingCandle = true;
  let bars = (await fetchBitgetCandlesStrict("ETHUSD", "M5", "spot", 300, signal)).candles;
  data.missingCandle = false;
  expect(hasCandleGap(bars, "M5")).toBe(true);
  const statuses: string[] = [];
  await new Promise<void>((resolve) => {
    const recovery = createCandleRecovery({
      timeframe: "M5",
      getBars: () => bars,
      getLastTickMs: () => 0,
      fetch: (count, ending) => fetchBitgetCandlesStrict("ETHUSD", "M5", "spot", count, ending),
      apply: (next) => {
        bars = next;
      },
      status: (status) => statuses.push(status) === 2 && resolve(),
    });
    ends.push(() => recovery.dispose());
    recovery.start();
  });
  expect(statuses).toEqual(["loading", "ready"]);
  expect(bars).toHaveLength(300);
  expect(hasCandleGap(bars, "M5")).toBe(false);
});

test("quotes and candles of metals and indices come from the server", async () => {
  const [gold] = await fetchQuotesBatch(["XAUUSD"]);
  expect(gold).toMatchObject({ symbol: "XAUUSD", source: "oanda", bid: expect.any(Number), ask: expect.any(Number) });
  const { candles, source } = await fetchCandlesWithSource("NAS100", "D1", 50);
  expect(source).toBe("oanda");
  expect(candles).toHaveLength(50);
  expect(candles.every(isSoundBar)).toBe(true);
  const [fifth] = candles.slice(5);
  const older = await fetchOlderCandles("NAS100", "D1", "oanda", (fifth as Candle).time * 1000, 5);
  expect(older).toEqual(candles.slice(0, 5));
});

test("the server returns the finished bars of an account on another computer", async () => {
  const bars = await fetchServerHistory("BTCUSD", "M15", 300);
  expect(bars).toHaveLength(300);
  const [id = ""] = world.accounts.remoteIds();
  const own = world.accounts.history(id, "BTCUSD", "M15", 3, 0).map(([time]) => time);
  expect(own).toContain(bars.at(-1)?.time);
  expect(bars.at(-1)?.close).toBeCloseTo(coinPrice(), -4);
  expect(await fetchServerHistory("BTCUSD", "W1")).toEqual([]);
  expect(await fetchServerHistory("BTCUSD.m", "M15")).toEqual([]);
});

test("coins of every connected exchange have a price, even if Bitget's list of pairs isn't known", async () => {
  setCryptoCatalogue(["PEPEUSDT"], [], "kraken");
  setCryptoCatalogue([], ["DOGEUSDT"], "binance");
  ends.push(clearCryptoCatalogue);
  const coins = ["PEPEUSD", "DOGEUSD", "BTCUSD"];
  const quotes = await fetchQuotesBatch(coins, new Set(coins), { allowBitgetFallback: false });
  for (const { symbol, bid, source } of quotes) {
    expect(source).toBe("bitget");
    expect(bid / (world.market.quote(symbol)?.bid ?? 0)).toBeCloseTo(1, 2);
  }
});

test("a pair for 1000 coins that Bitget doesn't have costs 1000 times as much as one coin", async () => {
  setCryptoCatalogue([], ["PEPEUSDT"], "bitget");
  setCryptoCatalogue([], ["1000PEPEUSDT"], "binance");
  ends.push(clearCryptoCatalogue);
  const single = world.market.quote("PEPEUSD")?.bid ?? 0;
  const [watched] = await fetchQuotesBatch(["1000PEPEUSD"], new Set(["1000PEPEUSD"]), { allowBitgetFallback: false });
  const ordered = await fetchPairQuote("1000PEPEUSDT", "futures");
  expect([watched, ordered].map((quote) => quote?.symbol)).toEqual(["1000PEPEUSD", "1000PEPEUSDT"]);
  for (const quote of [watched, ordered]) expect((quote?.bid ?? 0) / single / 1000).toBeCloseTo(1, 2);
});

test("a batch has one quote for each symbol, from the symbol's own source", async () => {
  world.exchanges.bitget.fail("/api/v2/spot/market/tickers", { status: 500 });
  const ask = (allowBitgetFallback: boolean) =>
    fetchQuotesBatch(["BTCUSD", "EURUSD", "NOBODY", "BTCUSD"], new Set(["BTCUSD"]), { allowBitgetFallback });
  expect((await ask(true)).map(({ source }) => source)).toEqual(["binance", "binance", "none", "binance"]);
  expect((await ask(false)).map(({ source }) => source)).toEqual(["sample", "binance", "none", "sample"]);
  world.exchanges.bitget.mend();
  expect((await ask(false)).map(({ source }) => source)).toEqual(["bitget", "binance", "none", "bitget"]);
});

test("after a 429 response, the pause is as long as the exchange says, and at least a minute", async () => {
  const { bitget } = world.exchanges;
  for (const [market, area, headers, retryAfterMs] of [
    ["spot", "spot", { "Retry-After": "120" }, 120_000],
    ["usdt-futures", "mix", {}, 60_000],
  ] as const) {
    bitget.fail(`/api/v2/${area}/market/candles`, { status: 429, headers, times: 1 });
    const answer = await fetchBitgetCandlesStrict("BTCUSD", "M1", market, 20, signal);
    expect(answer.retryAfterMs).toBeGreaterThan(retryAfterMs - 10_000);
    expect(answer.retryAfterMs).toBeLessThanOrEqual(retryAfterMs);
  }
});
