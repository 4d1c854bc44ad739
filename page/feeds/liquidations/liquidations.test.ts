/*
 * Checks liquidations from the raw socket message to the point on a chart. The streaming tests
 * subscribe, drive the newest fake socket by hand and move the fake clock, so renewals, reconnects
 * and silence need no real waiting. The other tests call the symbol lookup and the conversion of
 * live and recorded events directly.
 */
import { expect, test, vi } from "vitest";
import { FakeSocket, playSockets } from "../lines/fake-socket";
import {
  hasLiquidationFeed,
  liquidationOn,
  okxSwapInstId,
  parseLiquidationHistory,
  subscribeLiquidations,
} from "./liquidations";

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

playSockets();

const LISTED = ["BTC", "SOL", "BONK"].map((coin) => ({ instId: `${coin}-USDT-SWAP`, ctVal: "0.01" }));
const detail = { posSide: "long", bkPx: "60000", sz: "3", ts: "5" };
/**
 * Sends no `instFamily`, so the stream has to cut it from the id: BTC-USDT-SWAP gives BTC-USDT.
 */
const push = (instId: string, ...details: object[]) =>
  FakeSocket.last.push({ arg: { channel: "liquidation-orders" }, data: [{ instId, details }] });

test("liquidations of USDT swaps have an amount in USDT as soon as the contract size is known", async () => {
  vi.stubGlobal("fetch", async () => new Response("", { status: 500 }));
  const events = vi.fn();
  const stop = await subscribeLiquidations(events);
  FakeSocket.last.open();
  // Only the first detail counts: net mode without a `side` leaves the position side unknown, and
  // a size of 0 isn't positive.
  push("BTC-USDT-SWAP", detail, { ...detail, posSide: "net" }, { ...detail, sz: "0" });
  push("BTC-USD-SWAP", detail);
  expect(events.mock.calls).toEqual([
    [
      {
        instId: "BTC-USDT-SWAP",
        instFamily: "BTC-USDT",
        side: "long",
        price: 60_000,
        contracts: 3,
        qty: null,
        notionalUsdt: null,
        ts: 5,
      },
    ],
  ]);
  vi.stubGlobal("fetch", async () => Response.json({ data: LISTED }));
  // At 30 s the renewal timer runs the upkeep, which requests the contract sizes again.
  await pass(30_000);
  push("BTC-USDT-SWAP", detail);
  // The same detail is reported again because its key contains the amount, which was missing
  // before. 3 contracts of 0.01 coins are 0.03 coins, worth 1800 USDT at 60,000.
  expect(events).toHaveBeenLastCalledWith(expect.objectContaining({ qty: 0.03, notionalUsdt: 1800 }));
  stop();
});

const real = { bkLoss: "0", bkPx: "0.007831", ccy: "", sz: "13", ts: "1692266434010" };
test.each([
  [{ ...real, posSide: "short", side: "buy" }, "short"],
  [{ ...real, posSide: "long", side: "sell" }, "long"],
  // These accounts have one position for both sides (net mode).
  [{ ...real, posSide: "net", side: "buy" }, "short"],
  [{ ...real, posSide: "net", side: "sell" }, "long"],
])("%o is a liquidated %s position, and is reported once even if it is repeated", async (closed, side) => {
  const events = vi.fn();
  const stop = await subscribeLiquidations(events);
  // Each round closes the socket and waits 1000 ms for the next one, which makes three sockets in
  // total. The data reset the attempt count, so the second wait isn't longer.
  for (let line = 0; line < 2; line++) {
    FakeSocket.last.open();
    FakeSocket.last.push({
      arg: { channel: "liquidation-orders", instType: "SWAP" },
      data: [
        { details: [closed], instFamily: "IOST-USDT", instId: "IOST-USDT-SWAP", instType: "SWAP", uly: "IOST-USDT" },
      ],
    });
    FakeSocket.last.close();
    await pass(1000);
  }
  expect(FakeSocket.all).toHaveLength(3);
  expect(events.mock.calls).toEqual([[expect.objectContaining({ instId: "IOST-USDT-SWAP", side, contracts: 13 })]]);
  stop();
});

test("a dead connection is reported and replaced, but a quiet market isn't", async () => {
  const line = vi.fn();
  const stop = await subscribeLiquidations(() => {}, undefined, line);
  expect(line).not.toHaveBeenCalled();
  FakeSocket.last.open();
  // These 250 s without a liquidation exceed the 45 s limit, but each pong restarts the
  // measurement.
  for (let minute = 0; minute < 10; minute++) {
    await pass(25_000);
    FakeSocket.last.onmessage?.({ data: "pong" });
  }
  expect(line.mock.calls).toEqual([[true]]);
  expect(FakeSocket.all).toHaveLength(1);
  // The watchdog looks every 2.5 s and needs more than 45 s of silence, so it acts after 47.5 s.
  // The new socket follows 1 s later.
  await pass(50_000);
  expect(line).toHaveBeenLastCalledWith(false);
  expect(FakeSocket.all).toHaveLength(2);
  // The stream counts as live as soon as the connection is open, not only after the next liquidation.
  FakeSocket.last.open();
  expect(line).toHaveBeenLastCalledWith(true);
  stop();
  await pass(0);
  expect(vi.getTimerCount()).toBe(0);
});

test.each([
  ["BTCUSD", "BTC-USDT-SWAP"],
  ["SOLUSDT", "SOL-USDT-SWAP"],
  ["1000BONKUSD", "BONK-USDT-SWAP"],
  ["EURUSD", null],
  ["AUDUSD", null],
  ["XPTUSD", null],
  ["XTIUSD", null],
  ["USDJPY", null],
  ["US30", null],
  ["BTCUSD.m", "BTC-USDT-SWAP"],
  ["PEPEUSD", null],
])("the swap of %s is %s", (symbol, swap) => {
  // A listed answer of false is final, because `??` falls back to `isCoin` only when the list
  // gives no answer.
  expect(okxSwapInstId(symbol)).toBe(swap);
  expect(hasLiquidationFeed(symbol)).toBe(swap !== null);
});

test("only the recorded liquidations of the symbol's swap are returned, the oldest first", () => {
  const event = { instId: "BTC-USDT-SWAP", ts: 20, price: 9, side: "short", notionalUsdt: 0 };
  const events = [event, { ...event, ts: 10, notionalUsdt: 7 }, { ...event, instId: "ETH-USDT-SWAP" }, null];
  // The amount of 0 becomes null, since only positive amounts count as known.
  expect(parseLiquidationHistory({ events }, "BTCUSD")).toEqual([
    { ts: 10, price: 9, side: "short", notionalUsdt: 7 },
    { ts: 20, price: 9, side: "short", notionalUsdt: null },
  ]);
  expect(parseLiquidationHistory({ events: "none" }, "BTCUSD")).toEqual([]);
});

test("on a chart of 1000BONKUSD, live and recorded liquidations have prices for 1000 coins", () => {
  const { bkPx, ts } = real;
  const event = {
    instId: "BONK-USDT-SWAP",
    ts: Number(ts),
    price: Number(bkPx),
    side: "long",
    notionalUsdt: 9,
  } as const;
  // The price is multiplied by 1000, but the amount in USDT stays 9, because it doesn't depend on
  // the unit of the chart.
  const live = liquidationOn("1000BONKUSD", { ...event, instFamily: "BONK-USDT", contracts: 1, qty: 1 });
  expect(live?.price).toBeCloseTo(7.831);
  expect(parseLiquidationHistory({ events: [event] }, "1000BONKUSD")).toEqual([live]);
  expect(liquidationOn("BTCUSD", { ...event, instFamily: "BONK-USDT", contracts: 1, qty: 1 })).toBeNull();
});
