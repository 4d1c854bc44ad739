import { expect, test, vi } from "vitest";
import { installHost } from "../test-host";
import type { Candle } from "../types";
import { MAX_BODY_BYTES } from "./api-client";
import { uploadServerHistory } from "./history-upload";

test("a long history is cut to its newest closed bars that the host will send", () => {
  const fetch = vi.fn(async (_: { body?: unknown }) => ({ status: 200, ok: true }));
  installHost({ api: { fetch } });
  const bars = Array.from({ length: 6000 }, (_, i) => {
    const price = 1.08123 + i / 100_000;
    return { time: 1_772_000_000 + i * 60, open: price, high: price, low: price, close: price, volume: 1234 };
  });
  uploadServerHistory("Nordbank", "mt5", "EURUSD", "M1", bars);
  uploadServerHistory("Nordbank", "mt5", "EURUSD", "M1", bars);
  uploadServerHistory("Nordbank", "mt5", "EURUSD", "W1", bars);
  expect(fetch).toHaveBeenCalledTimes(1);
  const body = fetch.mock.calls[0]?.[0].body as { bars: Candle[] };
  const bytes = new TextEncoder().encode(JSON.stringify(body)).length;
  expect(bytes).toBeLessThanOrEqual(MAX_BODY_BYTES);
  expect(bytes).toBeGreaterThan(MAX_BODY_BYTES - 200);
  expect(body.bars.at(-1)).toBe(bars.at(-2));
});
