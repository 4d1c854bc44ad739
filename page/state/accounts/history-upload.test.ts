import { expect, test, vi } from "vitest";
import { MAX_BODY_BYTES } from "../server/api-client";
import { installHost } from "../test-host";
import type { Candle } from "../types";
import { AccountClockStore } from "./account-clock";
import { uploadServerHistory } from "./history-upload";

test("a long history is shortened to the newest complete bars that fit into one request", () => {
  const fetch = vi.fn(async (_: { body?: unknown }) => ({ status: 200, ok: true }));
  installHost({ api: { fetch } });
  const bars = Array.from({ length: 6000 }, (_, i) => {
    const price = 1.08123 + i / 100_000;
    return { time: 1_772_000_000 + i * 60, open: price, high: price, low: price, close: price, volume: 1234 };
  });
  uploadServerHistory("a", "Nordbank", "mt5", "EURUSD", "M1", bars);
  uploadServerHistory("a", "Nordbank", "mt5", "EURUSD", "M1", bars);
  uploadServerHistory("a", "Nordbank", "mt5", "EURUSD", "W1", bars);
  expect(fetch).toHaveBeenCalledTimes(1);
  const body = fetch.mock.calls[0]?.[0].body as { bars: Candle[] };
  const bytes = new TextEncoder().encode(JSON.stringify(body)).length;
  expect(bytes).toBeLessThanOrEqual(MAX_BODY_BYTES);
  expect(bytes).toBeGreaterThan(MAX_BODY_BYTES - 200);
  expect(body.bars.at(-1)).toBe(bars.at(-2));
});

test("the last bar before the weekend is uploaded once the market has closed", () => {
  const fetch = vi.fn(async (_: { body?: unknown }) => ({ status: 200, ok: true }));
  installHost({ api: { fetch } });
  AccountClockStore.setState({ ahead: { a: "newYorkClose" } });
  const friday = Date.parse("2026-09-18T20:00Z");
  // By the account's clock, these bars begin at 22:00 and 23:00.
  const bars = [-1, 0].map((hour) => ({ time: friday / 1000 + (3 + hour) * 3600, open: 1, high: 1, low: 1, close: 1 }));
  vi.useFakeTimers();
  const lentAt = (symbol: string, now: number) => {
    vi.setSystemTime(now);
    uploadServerHistory("a", "Nordbank", "mt5", symbol, "H1", bars);
    return (fetch.mock.lastCall?.[0].body as { bars: Candle[] } | undefined)?.bars.length;
  };
  expect([lentAt("EURUSD", friday + 3_599_000), lentAt("GBPUSD", friday + 3_600_000)]).toEqual([1, 2]);
  vi.useRealTimers();
});
