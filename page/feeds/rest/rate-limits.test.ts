import { afterEach, beforeEach, expect, test, vi } from "vitest";

const BINANCE = "https://binance.test/api/v3";
const BITGET = "https://bitget.test/api/v2/spot/market";
const OKX = "https://okx.test/api/v5";

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 5, 12) });
  // The pauses are kept in the module's memory, so load the modules again for each test.
  vi.resetModules();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const refused = (status: number, after?: string) => () =>
  new Response("", { status, headers: after ? { "Retry-After": after } : {} });
const said = (code: string) => () => Response.json({ code, msg: "Too Many Requests", data: null });

test.each([
  ["for all routes of Binance", refused(429), `${BINANCE}/depth?symbol=BTCUSDT`, `${BINANCE}/klines?symbol=A`, 60],
  ["for the seconds in Retry-After", refused(429, "90"), `${BINANCE}/depth`, `${BINANCE}/depth`, 90],
  ["for two minutes after a ban", refused(418), `${BINANCE}/depth`, `${BINANCE}/depth`, 120],
  ["until a date", refused(418, "Mon, 05 Jan 2026 15:00:00 GMT"), `${BINANCE}/depth`, `${BINANCE}/depth`, 10_800],
  ["for the same route of Bitget", refused(429), `${BITGET}/candles?symbol=A`, `${BITGET}/candles?symbol=B`, 60],
  ["for Bitget's prices, for a second", refused(429), `${BITGET}/tickers?symbol=A`, `${BITGET}/tickers?symbol=A`, 1],
  ["but not for another route of Bitget", refused(429), `${BITGET}/candles`, `${BITGET}/tickers`, 0],
  ["after Bitget's error code", said("429"), `${BITGET}/candles`, `${BITGET}/candles`, 60],
  ["after OKX's error code", said("50011"), `${OKX}/market/books`, `${OKX}/market/books`, 60],
  ["but not after another error", refused(500), `${OKX}/market/books`, `${OKX}/market/books`, 0],
])("after a 429 response or a ban, requests pause: %s", async (_, refusal, url, next, seconds) => {
  const { fetchFeedJson } = await import("./fetch-with-timeout");
  const ask = vi.fn(async () => Response.json({ bids: [] }));
  vi.stubGlobal(
    "fetch",
    ask.mockImplementationOnce(async () => refusal()),
  );
  await fetchFeedJson(url);
  if (seconds > 0) {
    await vi.advanceTimersByTimeAsync(seconds * 1000 - 1);
    expect(await fetchFeedJson(next)).toBeNull();
    expect(ask).toHaveBeenCalledTimes(1);
    await vi.advanceTimersByTimeAsync(1);
  }
  expect(await fetchFeedJson(next)).toEqual({ bids: [] });
});
