import { beforeEach, expect, test, vi } from "vitest";
import { BinanceKlineStream } from "./binance-klines";
import { FakeSocket, playSockets } from "./fake-socket";
import { OandaPriceStream } from "./server-prices";

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

class FakeEventSource {
  static all: FakeEventSource[] = [];
  onopen?: () => void;
  onmessage?: (event: { data: string }) => void;
  onerror?: () => void;
  isClosed = false;
  constructor(
    readonly address: string,
    readonly options: object,
  ) {
    FakeEventSource.all.push(this);
  }
  close() {
    this.isClosed = true;
  }
}

playSockets();
beforeEach(() => {
  FakeEventSource.all = [];
  vi.stubGlobal("EventSource", FakeEventSource);
});

test("the running candle comes in the chart's timeframe", () => {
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

test("the server's prices come under the terminal's names, and a lost stream is reported once", async () => {
  const [prices, closed] = [vi.fn(), vi.fn()];
  const stream = new OandaPriceStream(["XAUUSD", "BTCUSD", "NAS100"]).onPrice(prices).onClose(closed);
  stream.connect();
  const [source] = FakeEventSource.all as [FakeEventSource];
  expect(source.address).toMatch(/\/api\/market\/stream\?instruments=XAU_USD%2CNAS100_USD$/);
  expect(source.options).toEqual({ withCredentials: true });
  source.onopen?.();
  const price = { type: "price", instrument: "XAU_USD", bid: 1, ask: "2", time: "then" };
  for (const event of [price, { ...price, type: "heartbeat" }, { ...price, instrument: "BTC_USD" }])
    source.onmessage?.({ data: JSON.stringify(event) });
  expect(prices.mock.calls).toEqual([[{ symbol: "XAUUSD", bid: 1, ask: 2, ts: "then" }]]);

  for (const wait of [1000, 2000, 5000, 60_000]) {
    expect(closed).not.toHaveBeenCalled();
    FakeEventSource.all.at(-1)?.onerror?.();
    await pass(wait);
  }
  expect(closed).toHaveBeenCalledTimes(1);
  expect(FakeEventSource.all.map(({ isClosed }) => isClosed)).toEqual([true, true, true, true]);
  expect(new OandaPriceStream(["BTCUSD"]).isAvailable()).toBe(false);
});
