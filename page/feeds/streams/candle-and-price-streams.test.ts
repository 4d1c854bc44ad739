import { expect, test, vi } from "vitest";
import type { MarketStreamEvent } from "../../../src/page-api/types";
import { installHost, pushChannel } from "../../state/test-host";
import { FakeSocket, playSockets } from "../lines/fake-socket";
import { BinanceKlineStream } from "./binance-klines";
import { OandaPriceStream } from "./server-prices";

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

playSockets();

test("the newest candle arrives in the chart's timeframe", () => {
  const klines = vi.fn();
  const stream = new BinanceKlineStream("ETHUSD", "H1").onKline(klines);
  stream.connect();
  expect(FakeSocket.last.address).toMatch(/\/ws\/ethusdt@kline_1h$/);
  FakeSocket.last.open();
  FakeSocket.last.push({ k: { t: 3_600_999, o: "1", h: "3", l: "1", c: "2", v: "?" } });
  FakeSocket.last.push({ k: { t: 3_600_999, o: "1", h: "high", l: "1", c: "2", v: "1", x: true } });
  FakeSocket.last.push({ result: null });
  expect(klines.mock.calls).toEqual([
    [{ symbol: "ETHUSD", time: 3600, open: 1, high: 3, low: 1, close: 2, volume: 0, closed: false }],
  ]);
  stream.disconnect();
  expect(new BinanceKlineStream("XAUUSD", "H1").isAvailable()).toBe(false);
});

test("the server's prices get the terminal's symbols, and a lost stream is reported once", async () => {
  const events = pushChannel<MarketStreamEvent>();
  const [start, stop] = [vi.fn(async () => true), vi.fn(async () => true as const)];
  installHost({ marketStream: { start, stop, onEvent: events.on } });
  const instruments = "XAU_USD,NAS100_USD";
  const [prices, closed] = [vi.fn(), vi.fn()];
  const stream = new OandaPriceStream(["XAUUSD", "BTCUSD", "NAS100"]).onPrice(prices).onClose(closed);
  stream.connect();
  expect(start.mock.calls).toEqual([[instruments]]);
  events.send({ type: "opened", instruments });
  const price = { type: "price", instrument: "XAU_USD", bid: 1, ask: "2", time: "then", instruments };
  const others = [{ type: "heartbeat" }, { instrument: "BTC_USD" }, { instruments: "EUR_USD" }];
  for (const event of [price, ...others.map((other) => ({ ...price, ...other }))]) events.send(event);
  expect(prices.mock.calls).toEqual([[{ symbol: "XAUUSD", bid: 1, ask: 2, ts: "then" }]]);

  for (const wait of [1000, 2000, 5000, 60_000]) {
    expect(closed).not.toHaveBeenCalled();
    events.send({ type: "closed", instruments });
    await pass(wait);
  }
  expect(closed).toHaveBeenCalledTimes(1);
  expect([start, stop].map(({ mock }) => mock.calls.length)).toEqual([4, 4]);
  expect(events.listeners).toBe(0);
  expect(new OandaPriceStream(["BTCUSD"]).isAvailable()).toBe(false);
});
