import { expect, test, vi } from "vitest";
import { FakeSocket, playSockets } from "../lines/fake-socket";
import { type FeedExchange, subscribeOrderBook, subscribeTrades } from "./subscribe";

playSockets();

type Case = [name: string, exchange: FeedExchange, message: object, told: object[]];

const heardOf = async (
  subscribe: typeof subscribeTrades | typeof subscribeBook,
  exchange: FeedExchange,
  message: object,
) => {
  const heard = vi.fn();
  const stop = await subscribe("BTCUSD", heard, undefined, exchange);
  FakeSocket.last.open();
  FakeSocket.last.push(message);
  stop();
  return heard.mock.calls.map(([record]) => record);
};
const subscribeBook = (symbol: string, take: () => void, signal: AbortSignal | undefined, exchange: FeedExchange) =>
  subscribeOrderBook(symbol, "50", take, signal, exchange);

test.each<Case>([
  [
    "a trade",
    "binance",
    {
      e: "trade",
      E: 1567296001038,
      s: "BNBBTC",
      t: 60276726,
      p: "0.00219650",
      q: "6.48000000",
      b: 255533165,
      a: 255532831,
      T: 1567296001034,
      m: true,
      M: true,
    },
    [{ tradeId: "60276726", price: 0.0021965, size: 6.48, side: "sell", ts: 1567296001034 }],
  ],
  [
    "a trade",
    "okx",
    {
      arg: { channel: "trades", instId: "CRV-USDT" },
      data: [
        { instId: "CRV-USDT", tradeId: "21300150", px: "3.973", sz: "13.491146", side: "buy", ts: "1639999319938" },
      ],
    },
    [{ tradeId: "21300150", price: 3.973, size: 13.491146, side: "buy", ts: 1639999319938 }],
  ],
  ["a confirmed subscription", "okx", { event: "subscribe", arg: { channel: "trades", instId: "BTC-USDT" } }, []],
  [
    "a notice that doesn't announce a close",
    "okx",
    {
      event: "notice",
      code: "64010",
      msg: "WebSocket port 8443 will be retired soon. Please migrate to port 443.",
      connId: "d7d6f1f5",
    },
    [],
  ],
  [
    "a trade",
    "bitget",
    {
      action: "update",
      arg: { instType: "SPOT", channel: "trade", instId: "BTCUSDT" },
      data: [{ ts: "1730332858796", price: "72389.99", size: "0.001373", side: "buy", tradeId: "1235671058980749319" }],
      ts: 1730332858805,
    },
    [{ tradeId: "1235671058980749319", price: 72389.99, size: 0.001373, side: "buy", ts: 1730332858796 }],
  ],
])("trades: %s from %s", async (_, exchange, message, told) => {
  expect(await heardOf(subscribeTrades, exchange, message)).toEqual(
    told.map((each) => ({ symbol: "BTCUSD", ...each })),
  );
  expect(FakeSocket.all).toHaveLength(1);
});

test.each<Case>([
  [
    "the whole book",
    "okx",
    {
      arg: { channel: "books", instId: "BTC-USDT" },
      action: "snapshot",
      data: [
        {
          asks: [
            ["8476.98", "415", "0", "13"],
            ["8477", "7", "0", "2"],
          ],
          bids: [["8476.97", "256", "0", "12"]],
          ts: "1597026383085",
          checksum: -855196043,
          prevSeqId: -1,
          seqId: 123456,
        },
      ],
    },
    [
      {
        bids: [{ price: 8476.97, volume: 256 }],
        asks: [
          { price: 8476.98, volume: 415 },
          { price: 8477, volume: 7 },
        ],
        ts: 1597026383085,
      },
    ],
  ],
  [
    "the whole book",
    "bitget",
    {
      action: "snapshot",
      arg: { instType: "SPOT", channel: "books", instId: "BRETTUSDT" },
      data: [
        {
          asks: [
            ["0.09707", "1600.00"],
            ["0.09711", "511.87"],
          ],
          bids: [["0.09694", "1213.91"]],
          checksum: 0,
          ts: "1730332800391",
        },
      ],
      ts: 1730332800436,
    },
    [
      {
        bids: [{ price: 0.09694, volume: 1213.91 }],
        asks: [
          { price: 0.09707, volume: 1600 },
          { price: 0.09711, volume: 511.87 },
        ],
        ts: 1730332800391,
      },
    ],
  ],
  [
    "a change without a whole book before it",
    "bitget",
    {
      action: "update",
      arg: { instType: "SPOT", channel: "books", instId: "LMWRUSDT" },
      data: [{ asks: [], bids: [["0.12306", "3326.85"]], checksum: 1073441524, ts: "1730332859981" }],
      ts: 1730332859983,
    },
    [],
  ],
])("books: %s from %s", async (_, exchange, message, told) => {
  expect(await heardOf(subscribeBook, exchange, message)).toEqual(told.map((each) => ({ symbol: "BTCUSD", ...each })));
});
