import { beforeEach, expect, test, vi } from "vitest";
import { FakeSocket, playSockets } from "../lines/fake-socket";

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const INSTRUMENTS = { data: [{ instId: "BTC-USDT-SWAP", ctVal: "0.01" }, { instId: "", ctVal: "1" }, null] };
/** Returns the exchange's answer to the request for the contract sizes. */
let instruments: () => Promise<Response>;
let asked: number;

playSockets();
beforeEach(() => {
  // The contract sizes are kept in the module's memory, so load the modules again for each test.
  vi.resetModules();
  asked = 0;
  vi.stubGlobal("fetch", () => {
    asked++;
    return instruments();
  });
});

const trade = { px: "60000", sz: "12", side: "buy", ts: "5", tradeId: "1" };
const pushTrade = (socket = FakeSocket.last) => socket.push({ arg: { channel: "trades" }, data: [trade] });

test("a subscriber that leaves while the contract sizes load doesn't affect the others", async () => {
  let answer = (_: Response) => {};
  instruments = () => new Promise((resolve) => (answer = resolve));
  const { subscribeTrades } = await import("./subscribe");
  const leaving = new AbortController();
  const trades = vi.fn();
  const gone = subscribeTrades("BTCUSD", () => {}, leaving.signal, "okx", "futures");
  const staying = subscribeTrades("BTCUSD", trades, undefined, "okx", "futures");
  leaving.abort();
  (await gone)();
  answer(Response.json(INSTRUMENTS));
  const stop = await staying;
  expect(asked).toBe(1);
  expect(FakeSocket.all).toHaveLength(1);
  FakeSocket.last.open();
  pushTrade();
  expect(trades).toHaveBeenCalledWith(expect.objectContaining({ size: 0.12 }));
  stop();
});

test("contract sizes that could not be loaded are requested again while a subscription needs them", async () => {
  instruments = async () => new Response("", { status: 500 });
  const { subscribeTrades, subscribeOrderBook } = await import("./subscribe");
  const [trades, books] = [vi.fn(), vi.fn()];
  const stopTrades = await subscribeTrades("BTCUSD", trades, undefined, "okx", "futures");
  const stopBooks = await subscribeOrderBook("BTCUSD", "50", books, undefined, "okx", "futures");
  const [tradeSocket, bookSocket] = FakeSocket.all as [FakeSocket, FakeSocket];
  const pushBook = (action: string, seqId: number, prevSeqId: number, bids: string[][]) =>
    bookSocket.push({ arg: { channel: "books" }, action, data: [{ bids, asks: [], ts: "5", seqId, prevSeqId }] });
  tradeSocket.open();
  bookSocket.open();
  pushTrade(tradeSocket);
  pushBook("snapshot", 7, -1, [["60000", "5"]]);
  expect(books).not.toHaveBeenCalled();
  instruments = async () => Response.json(INSTRUMENTS);
  await pass(30_000);
  pushTrade(tradeSocket);
  expect(trades).toHaveBeenCalledTimes(1);

  pushBook("update", 9, 7, [["59999", "1"]]);
  expect(books.mock.lastCall?.[0].bids).toEqual([
    { price: 60_000, volume: 0.05 },
    { price: 59_999, volume: 0.01 },
  ]);
  stopTrades();
  stopBooks();
});
