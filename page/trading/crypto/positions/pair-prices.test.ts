import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PositionsStreamEvent } from "../../../../src/page-api/types";
import { FakeSocket } from "../../../feeds/lines/fake-socket";
import { clearCryptoCatalogue, setCryptoCatalogue } from "../../../state/accounts/symbols/crypto-catalogue";
import { installHost, later, pushChannel, serverOf } from "../../../state/test-host";
import { followRunPrice, isStillPrice } from "./pair-prices";

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const stream = pushChannel<PositionsStreamEvent>();
/** The exchange's mark price of the open position. Undefined if there is no position. */
let markPrice: number | undefined;
let isServerAway: boolean;
let isBitgetAway: boolean;
/** The pair in Bitget's answers. Default: the requested pair. */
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

test("a maker run at another exchange uses that exchange's newest price, and never an old one", async () => {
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

test("Bitget's price is used for another exchange only if that exchange gives no price", async () => {
  await follow("okx");
  expect(price.now()).toBe(100);
  price.end();
  markPrice = undefined;
  await follow("kraken");
  expect(price.now()).toBe(90);
});

test.each(["DOGEUSDT", "PEPEUSDT"])("%s has a price, although Bitget's list of pairs isn't known", async (pair) => {
  markPrice = undefined;
  clearCryptoCatalogue();
  for (const exchange of ["kraken", "binance"]) setCryptoCatalogue([], [pair], exchange);
  await follow("kraken", pair);
  expect(price.now()).toBe(90);
});

test("the price of another pair is ignored", async () => {
  [markPrice, answered] = [undefined, "ETHUSDT"];
  await follow("kraken");
  expect(price.now()).toBeNull();
});

test("a price from before the computer slept is ignored", async () => {
  markPrice = undefined;
  const beforeSleep = later<Response>();
  vi.stubGlobal("fetch", () => beforeSleep.promise);
  await follow("kraken");
  vi.setSystemTime(Date.now() + 30_000);
  beforeSleep.settle(Response.json({ code: "00000", data: [{ symbol: "BTCUSDT", bidPr: "49", askPr: "51" }] }));
  await pass(0);
  expect(price.now()).toBeNull();
});

test("a maker run uses the price of the last trade instead of the mark price, if it is known", async () => {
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

test("an order is sent only if the price has moved by half a percent at most since the question", () => {
  expect([99.4, 99.6, 100.4, 100.6].map((now) => isStillPrice(100, now))).toEqual([false, true, true, false]);
});
