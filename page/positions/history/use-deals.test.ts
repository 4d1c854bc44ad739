import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installHost } from "../../state/test-host";
import { useDeals } from "./use-deals";

beforeEach(() => void vi.useFakeTimers({ now: new Date(2026, 2, 5, 12) }));
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test("after an error, the deals are loaded again automatically, and only once", async () => {
  const deal = { ticket: "1", time: 1, symbol: "EURUSD", type: 1, entry: 1, profit: 5 };
  const historyDeals = vi.fn(async () => ({ ok: true as const, result: { deals: [deal] } }));
  historyDeals.mockRejectedValueOnce(new Error("RPC timeout"));
  installHost({ bridge: { historyDeals } });
  const { result } = renderHook(() => useDeals("A"));
  await act(() => vi.advanceTimersByTimeAsync(0));
  expect(result.current).toMatchObject({ error: "RPC timeout", rows: [], loading: false });
  await act(() => vi.advanceTimersByTimeAsync(600_000));
  expect(result.current).toMatchObject({ error: null, rows: [{ ticket: "1" }], loading: false });
  expect(historyDeals).toHaveBeenCalledTimes(2);
});

test("the deals are loaded again at midnight, so that the list only contains the last 30 days", async () => {
  vi.setSystemTime(new Date(2026, 2, 5, 23, 59, 30));
  const historyDeals = vi.fn(async () => ({ ok: true as const, result: { deals: [] } }));
  installHost({ bridge: { historyDeals } });
  renderHook(() => useDeals("A"));
  await act(() => vi.advanceTimersByTimeAsync(60_000));
  expect(historyDeals).toHaveBeenCalledTimes(2);
});
