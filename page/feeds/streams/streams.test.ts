import { crc32 } from "node:zlib";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { FakeSocket, playSockets } from "../lines/fake-socket";
import { type BitgetPriceTick, BitgetTickerStream } from "./bitget-ticker";
import { BitgetSpotBookStream } from "./books";
import { subscribeOrderBook, subscribeTrades } from "./subscribe";
import { BitgetSpotTradeStream } from "./trades";

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** Refuses connections until the stream has given up. */
async function refuseAll() {
  for (const wait of [0, 1000, 2000, 5000]) {
    await pass(wait);
    FakeSocket.last.close();
    await pass(0);
  }
}

playSockets();

describe("trade and book streams", () => {
  test("give up after four refused connections in a row, and report the silence once", async () => {
    const closed = vi.fn();
    new BitgetSpotTradeStream("BTCUSD").onClose(closed).connect();
    await refuseAll();
    expect(FakeSocket.all).toHaveLength(4);
    expect(closed).not.toHaveBeenCalled();
    await pass(600_000);
    expect(closed).toHaveBeenCalledTimes(1);
    expect(FakeSocket.all).toHaveLength(4);
    expect(vi.getTimerCount()).toBe(0);
  });

  test("an exchange that closes each connection at once is contacted less and less often", async () => {
    const stops = await Promise.all([
      ...["BTCUSD", "ETHUSD"].map((symbol) => subscribeTrades(symbol, () => {})),
      ...["BTCUSD", "ETHUSD"].map((symbol) => subscribeOrderBook(symbol, "15", () => {})),
      subscribeOrderBook("BTCUSD", "50", () => {}),
    ]);
    const perMinute: number[] = [];
    for (let minute = 0; minute < 5; minute++) {
      const before = minute && FakeSocket.all.length;
      for (let second = 0; second < 60; second++) {
        for (const socket of FakeSocket.all.filter(({ readyState }) => readyState === 0)) {
          socket.open();
          socket.close();
        }
        await pass(1000);
      }
      perMinute.push(FakeSocket.all.length - before);
    }
    expect(perMinute).toEqual([30, 10, 10, 10, 10]);
    for (const stop of stops) stop();
  });

  test("data reset the number of attempts, and a silent socket is replaced", async () => {
    const closed = vi.fn();
    const stream = new BitgetSpotBookStream("BTCUSD").onClose(closed);
    stream.connect();
    for (let drop = 0; drop < 6; drop++) {
      FakeSocket.last.open();
      const data = [{ bids: [["9", "1"]], asks: [["10", "1"]] }];
      FakeSocket.last.push({ arg: { channel: "books15" }, action: "snapshot", data });
      FakeSocket.last.close();
      await pass(1000);
    }
    expect(FakeSocket.all).toHaveLength(7);
    FakeSocket.last.open();
    await pass(50_000);
    expect(closed).toHaveBeenCalledTimes(1);
    expect(FakeSocket.all).toHaveLength(8);
    stream.disconnect();
    await pass(0);
    expect(vi.getTimerCount()).toBe(0);
  });

  test("a dead connection is replaced without waiting for its close event", async () => {
    const stop = await subscribeTrades("BTCUSD", () => {});
    FakeSocket.last.open();
    FakeSocket.last.close = () => {};
    await pass(49_000);
    expect(FakeSocket.all).toHaveLength(2);
    stop();
  });

  test("a subscriber of trades is told at once that some may be missing", async () => {
    const gap = vi.fn();
    const stop = await subscribeTrades("BTCUSD", () => {}, undefined, "bitget", "spot", gap);
    FakeSocket.last.open();
    expect(gap).toHaveBeenCalledTimes(1);
    FakeSocket.last.close();
    await pass(0);
    expect(gap).toHaveBeenCalledTimes(2);
    stop();
  });

  test("the past trades that Bitget sends first aren't reported as new", async () => {
    const trades = vi.fn();
    const stop = await subscribeTrades("BTCUSD", trades);
    FakeSocket.last.open();
    const arg = { instType: "SPOT", channel: "trade", instId: "BTCUSDT" };
    const push = (action: string, ts: string, tradeId: string) => {
      const data = [{ ts, price: "72389.99", size: "0.001373", side: "buy", tradeId }];
      FakeSocket.last.push({ action, arg, data, ts: 1730332858805 });
    };
    push("snapshot", "1730332799292", "1235670809402884097");
    push("update", "1730332858796", "1235671058980749319");
    expect(trades.mock.calls).toEqual([[expect.objectContaining({ ts: 1730332858796, size: 0.001373 })]]);
    stop();
  });

  test("a subscription survives a loss of the network, and ends with its signal", async () => {
    const ending = new AbortController();
    const books = vi.fn();
    const silent = vi.fn();
    const stop = await subscribeOrderBook("ETHUSD", "50", books, ending.signal, "bitget", "spot", silent);
    await refuseAll();
    window.dispatchEvent(new Event("online"));
    expect(FakeSocket.all).toHaveLength(5);
    // Refuse the connections again. The next attempt then follows by itself.
    await refuseAll();
    await pass(30_000);
    expect(FakeSocket.all).toHaveLength(9);
    await pass(5000);
    expect(silent).toHaveBeenCalledTimes(1);
    await pass(25_000);
    FakeSocket.last.open();
    const arg = { instType: "SPOT", channel: "books", instId: "ETHUSDT" };
    expect(JSON.parse(FakeSocket.last.sent[0] ?? "")).toEqual({ op: "subscribe", args: [arg] });
    const push = (action: string, bids: string[][]) =>
      FakeSocket.last.push({ arg, action, data: [{ bids, asks: [["11", "1"]], ts: "5" }] });
    push("snapshot", [
      ["9", "1"],
      ["10", "2"],
    ]);
    push("update", [["10", "0"]]);
    expect(books.mock.calls.map(([book]) => book.bids[0])).toEqual([
      { price: 10, volume: 2 },
      { price: 9, volume: 1 },
    ]);

    ending.abort();
    stop();
    push("update", [["8", "1"]]);
    window.dispatchEvent(new Event("online"));
    await pass(60_000);
    expect(books).toHaveBeenCalledTimes(2);
    expect(FakeSocket.all).toHaveLength(10);
    expect(vi.getTimerCount()).toBe(0);
  });

  test("a book whose sides have crossed lacks a change, so it is loaded again and not shown", async () => {
    const books = vi.fn();
    const stop = await subscribeOrderBook("BTCUSD", "50", books);
    const push = (action: string, bids: string[][], asks: string[][]) =>
      FakeSocket.last.push({ arg: { channel: "books" }, action, data: [{ bids, asks }] });
    FakeSocket.last.open();
    push("snapshot", [["9", "1"]], [["10", "1"]]);
    push("update", [["11", "1"]], [["12", "1"]]);
    await pass(1000);
    expect(books).toHaveBeenCalledTimes(1);
    expect(FakeSocket.all).toHaveLength(2);
    FakeSocket.last.open();
    push("snapshot", [["11", "1"]], [["12", "1"]]);
    expect(books.mock.lastCall?.[0]).toMatchObject({ bids: [{ price: 11 }], asks: [{ price: 12 }] });
    stop();
  });

  test("the exchange's checksum reveals a lost change, even if the book looks valid", async () => {
    const books = vi.fn();
    const stop = await subscribeOrderBook("BTCUSD", "50", books);
    const arg = { instType: "SPOT", channel: "books", instId: "BTCUSDT" };
    const push = (action: string, bids: string[][], asks: string[][], book = "") =>
      FakeSocket.last.push({ action, arg, data: [{ asks, bids, checksum: crc32(book) | 0, ts: "1730332859981" }] });
    const begin = () => {
      FakeSocket.last.open();
      push("snapshot", [["9", "1.50"]], [["10.0", "2"]]);
    };
    begin();
    push("update", [["8", "4"]], [], "9:1.50:10.0:2:8:4");
    push("update", [["9", "0"]], [], "8:4:10.0:2");
    expect(books).toHaveBeenCalledTimes(3);
    // An ask at 11 was lost before this push.
    push("update", [["7", "1"]], [], "8:4:10.0:2:7:1:11:3");
    await pass(1000);
    expect(books).toHaveBeenCalledTimes(3);
    expect(FakeSocket.all).toHaveLength(2);

    // Books must still be shown if the exchange calculates its checksum differently one day.
    for (let line = 0; line < 5; line++) {
      begin();
      push("update", [["7", "1"]], [], "otherwise");
      await pass(1000);
    }
    expect(FakeSocket.all).toHaveLength(4);
    expect(books.mock.lastCall?.[0].bids).toHaveLength(2);
    stop();
  });

  test("a subscription that ends during a push gets no more trades of this push", async () => {
    const trades = vi.fn(() => stop());
    const stop = await subscribeTrades("BTCUSD", trades);
    FakeSocket.last.open();
    const trade = { price: "10", size: "1", side: "buy", ts: "5", tradeId: "1" };
    FakeSocket.last.push({ arg: { channel: "trade" }, data: [trade, trade] });
    expect(trades).toHaveBeenCalledTimes(1);
  });

  test("no socket is opened for an aborted signal or for a symbol that the exchange doesn't have", async () => {
    (await subscribeTrades("BTCUSD", () => {}, AbortSignal.abort()))();
    (await subscribeTrades("XAUUSD", () => {}))();
    expect(FakeSocket.all).toHaveLength(0);
  });
});

describe("the Bitget ticker", () => {
  const arg = { instType: "USDT-FUTURES", channel: "ticker", instId: "BTCUSDT" };
  let ticks: BitgetPriceTick[];
  let closed: ReturnType<typeof vi.fn<() => void>>;
  let restPrice: (() => object) | undefined;
  const entry = (lastPr: number, ts = Date.now(), more: object = {}) => ({ lastPr: String(lastPr), ts, ...more });
  const push = (data: object, change: object = {}, sentAt = Date.now()) =>
    FakeSocket.last.push({ arg: { ...arg, ...change }, data: [data], ts: sentAt });
  const lasts = () => ticks.map(({ last }) => last);

  beforeEach(() => {
    ticks = [];
    closed = vi.fn();
    restPrice = undefined;
    vi.stubGlobal("fetch", async () => {
      if (!restPrice) throw new Error("offline");
      return Response.json({ code: "00000", data: [{ symbol: "BTCUSDT", ...restPrice() }] });
    });
    const stream = new BitgetTickerStream("BTCUSD", "usdt-futures");
    stream.onClose(closed).onPrice((tick) => ticks.push(tick));
    stream.connect();
    FakeSocket.last.open();
    return () => stream.disconnect();
  });

  test("passes on only prices of its own pair that are current and newer than the last one", () => {
    const now = Date.now();
    push(entry(1, now));
    push(entry(2, now));
    push(entry(3, now - 1));
    push(entry(4, now + 5001));
    push(entry(5, now + 1), { instType: "SPOT" });
    push(entry(6, now + 1, { symbol: "ETHUSDT" }));
    push(entry(0, now + 1));
    push(entry(7, now + 1, { bidPr: "6.9", askPr: "7.1" }));
    expect(lasts()).toEqual([1, 7]);
    expect(ticks[0]).toMatchObject({ bid: 1, ask: 1 });
    expect(ticks[1]).toMatchObject({ bid: 6.9, ask: 7.1 });
  });

  test.each([-60, -8, 8, 60])(
    "accepts current prices and rejects old ones if the computer's clock is %i s wrong",
    async (off) => {
      const exchangeNow = () => Date.now() - off * 1000;
      const pushAt = (last: number, ageMs: number) =>
        push(entry(last, exchangeNow() - ageMs), {}, exchangeNow() - ageMs);
      pushAt(1, 0);
      await pass(100);
      pushAt(2, 50);
      await pass(40_000);
      pushAt(3, 31_000);
      pushAt(4, 0);
      expect(lasts()).toEqual([1, 2, 4]);
    },
  );

  test("requests the price while the socket is silent, and stops when the socket sends prices again", async () => {
    restPrice = () => entry(50);
    await pass(120_000);
    expect(closed).not.toHaveBeenCalled();
    expect(ticks.length).toBeGreaterThan(100);
    push(entry(51, Date.now() + 1));
    const received = ticks.length;
    await pass(5000);
    expect(ticks).toHaveLength(received);
    expect(lasts().at(-1)).toBe(51);
  });

  test("gets a price and opens a new connection as soon as the computer wakes up", async () => {
    push(entry(49));
    vi.setSystemTime(Date.now() + 8 * 3_600_000);
    restPrice = () => entry(50);
    await pass(4000);
    expect(closed).not.toHaveBeenCalled();
    expect(lasts().slice(0, 2)).toEqual([49, 50]);
    expect(FakeSocket.all).toHaveLength(2);
  });

  test("ends only after 45 s without any price, however often the socket is refused", async () => {
    restPrice = () => entry(50);
    FakeSocket.last.close();
    await refuseAll();
    await pass(60_000);
    expect(closed).not.toHaveBeenCalled();
    restPrice = undefined;
    await pass(44_000);
    expect(closed).not.toHaveBeenCalled();
    await pass(4000);
    expect(closed).toHaveBeenCalledTimes(1);
    expect(vi.getTimerCount()).toBe(0);
  });
});
