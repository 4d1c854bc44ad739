import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PositionsStreamEvent } from "../../../../src/page-api/types";
import { FakeSocket } from "../../../feeds/lines/fake-socket";
import { clearCryptoCatalogue, setCryptoCatalogue } from "../../../state/accounts/symbols/crypto-catalogue";
import { installHost, later, pushChannel, serverOf } from "../../../state/test-host";
import { followRunPrice, isStillPrice } from "./pair-prices";

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const stream = pushChannel<PositionsStreamEvent>();
/** What the exchange says of the open position; nothing without one. */
let markPrice: number | undefined;
let isServerAway: boolean;
let isBitgetAway: boolean;
/** The pair that Bitget speaks of, whatever it was asked for. */
let answered: string | undefined;
let price: ReturnType<typeof followRunPrice>;

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 5, 12) });
  vi.stubGlobal("WebSocket", FakeSocket);
  vi.stubGlobal("fetch", async (url: string) => {
    if (isBitgetAway) throw new Error("away");
    if (url.includes("PEPEUSDT") && url.includes("/mix/")) return Response.json({ code: "40034" }, { status: 400 });
    const symbol = new URL(url).searchParams.get("symbol");
    return Response.json({
      code: "00000",
      data: [{ symbol: answered ?? symbol, bidPr: "89", askPr: "91", ts: `${Date.now()}` }],
    });
  });
  [markPrice, isServerAway, isBitgetAway, answered] = [100, false, false, undefined];
  const positions = () => {
    if (isServerAway) throw 502;
    return {
      ok: true,
      futures: { positions: markPrice ? [{ symbol: "BTCUSDT", holdSide: "long", size: 1, markPrice }] : [] },
    };
  };
  installHost({
    api: serverOf({ "/api/crypto/trade/positions": positions }),
    cryptoStrom: { start: async () => true, stop: async () => true, onEreignis: stream.on },
  });
  setCryptoCatalogue(["BTCUSDT"], ["BTCUSDT"], "bitget");
});
afterEach(() => {
  price.end();
  clearCryptoCatalogue();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

function follow(exchange: string, pair = "BTCUSDT") {
  price = followRunPrice({ exchange, pair, market: "futures" });
  return pass(100);
}

test("a run at another exchange goes by that exchange's word, as new as its orders need it, and never by an old one", async () => {
  isBitgetAway = true;
  await follow("mexc");
  stream.send({ art: "verbunden", boerse: "mexc" });
  await pass(100);
  for (markPrice of [101, 102, 103]) {
    await pass(3000);
    price.now();
    await pass(0);
    expect(price.now()).toBe(markPrice);
  }
  isServerAway = true;
  await pass(13_000);
  expect(price.now()).toBeNull();
});

test("another exchange's quote serves only where nothing else is known", async () => {
  await follow("okx");
  expect(price.now()).toBe(100);
  price.end();
  markPrice = undefined;
  await follow("kraken");
  expect(price.now()).toBe(90);
});

test.each(["DOGEUSDT", "PEPEUSDT"])("%s has a price, though no list of Bitget's names it", async (pair) => {
  markPrice = undefined;
  clearCryptoCatalogue();
  for (const exchange of ["kraken", "binance"]) setCryptoCatalogue([], [pair], exchange);
  await follow("kraken", pair);
  expect(price.now()).toBe(90);
});

test("another pair's price is none", async () => {
  [markPrice, answered] = [undefined, "ETHUSDT"];
  await follow("kraken");
  expect(price.now()).toBeNull();
});

test("a quote that was answered before the computer slept is no price of now", async () => {
  markPrice = undefined;
  const beforeSleep = later<Response>();
  vi.stubGlobal("fetch", () => beforeSleep.promise);
  await follow("kraken");
  vi.setSystemTime(Date.now() + 30_000);
  beforeSleep.settle(Response.json({ code: "00000", data: [{ symbol: "BTCUSDT", bidPr: "49", askPr: "51" }] }));
  await pass(0);
  expect(price.now()).toBeNull();
});

test("where the market is followed, a run goes by its last trade and not by the mark price", async () => {
  await follow("bitget");
  const ts = String(Date.now());
  FakeSocket.last.open();
  FakeSocket.last.push({
    arg: { instType: "USDT-FUTURES", channel: "ticker", instId: "BTCUSDT" },
    data: [{ instId: "BTCUSDT", markPrice: "99.95", lastPr: "100.2", ts }],
    ts: Date.now(),
  });
  expect(price.now()).toBe(100.2);
});

test("an order that was asked about leaves by a price that has moved by half a percent at most", () => {
  expect([99.4, 99.6, 100.4, 100.6].map((now) => isStillPrice(100, now))).toEqual([false, true, true, false]);
});
