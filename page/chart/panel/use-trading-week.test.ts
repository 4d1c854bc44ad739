import { cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { installHost } from "../../state/test-host";
import type { PanelRefs } from "./panel-refs";
import { useTradingWeek } from "./use-trading-week";

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test("all charts of a market share one request for its last weeks, which is retried if it fails", async () => {
  vi.useFakeTimers({ now: Date.parse("2026-09-18T12:00Z") });
  const newest = Math.floor(Date.now() / 1000 / 900) * 900;
  const bars = Array.from({ length: 2000 }, (_, at) => [newest - (1999 - at) * 900, 1, 1, 1, 1, 1]);
  let answer: object = { ok: false, error: "not_connected" };
  const history = vi.fn(async () => answer);
  installHost({ bridge: { history: history as never } });

  const setTradingWeek = vi.fn();
  const refs = { priceChartRef: { current: { setTradingWeek } } } as unknown as PanelRefs;
  const open = (timeframe: string) =>
    renderHook(() =>
      useTradingWeek(refs, { chartVersion: 1, timeframe, connectionId: "a", symbol: "EURUSD", isElsewhere: false }),
    );
  for (const timeframe of ["M1", "M15", "D1", "W1"]) open(timeframe);
  await vi.advanceTimersByTimeAsync(0);
  const failed = history.mock.calls.length;
  expect(setTradingWeek).not.toHaveBeenCalled();

  answer = { ok: true, result: { bars } };
  await vi.advanceTimersByTimeAsync(2 * 60_000);
  open("H4");
  await vi.advanceTimersByTimeAsync(0);
  expect(history).toHaveBeenCalledTimes(failed + 1);
  expect(setTradingWeek).toHaveBeenCalledTimes(4);
  expect(new Set(setTradingWeek.mock.calls.flat()).size).toBe(1);
});
