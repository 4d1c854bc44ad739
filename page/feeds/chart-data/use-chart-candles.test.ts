import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { BrokerStore } from "../../state/accounts/broker-store";
import { clearBarsCache } from "../../state/prices/bars-cache";
import type { Candle } from "../../state/types";
import { BarNeeds } from "./bar-needs";
import type { ChartCandlesOptions, LogicalRange } from "./types";
import { useChartCandles } from "./use-chart-candles";

const NOW = Date.UTC(2026, 0, 7, 12);
const HOUR = 3600;
/** Returns a bar of the account by its position. Position 0 is the running bar, and the next is an hour older. */
const hourly = (position: number): number[] => [NOW / 1000 - position * HOUR, 10, 12, 8, 11, 5];

let held: number;
let failing: boolean;
const history = vi.fn(async ({ from_pos, count }: { from_pos: number; count: number; symbol: string }) => {
  if (failing) return { ok: false, error: "RPC timeout: method=history" };
  const positions = Array.from({ length: Math.max(0, Math.min(count, held - from_pos)) }, (_, at) => from_pos + at);
  return { ok: true, result: { bars: positions.reverse().map(hourly) } };
});

/** Renders the loader with the parts of a chart panel that it uses. */
function panel(change: Partial<ChartCandlesOptions> = {}) {
  let hear: (range: LogicalRange | null) => void = () => {};
  const view = {
    setSeriesData: vi.fn((_bars: readonly Candle[], _from: number) => true),
    clearSeries: vi.fn(),
    fitView: vi.fn(),
    onVisibleRangeChange: (listener: typeof hear) => {
      hear = listener;
      return () => {
        hear = () => {};
      };
    },
  };
  const barsRef: ChartCandlesOptions["barsRef"] = { current: [] };
  const initialProps: ChartCandlesOptions = {
    symbol: "XAUUSD",
    timeframe: "H1",
    brokerConnId: "a",
    brokerSymbol: "XAUUSD.m",
    hasBroker: true,
    brokerBinding: null,
    cryptoBound: false,
    bitgetMarketType: null,
    cryptoSourceSupported: false,
    dataIdentity: "a XAUUSD.m",
    marketFallbackBlocked: false,
    chartVersion: 1,
    view,
    barsRef,
    dataMetaRef: { current: null },
    needs: new BarNeeds(barsRef),
    bitgetLastTickMsRef: { current: 0 },
    userScaledRef: { current: false },
    setHasRealCandles: vi.fn(),
    setBarsTick: vi.fn(),
    setDataSource: vi.fn(),
    setLoadingOlder: vi.fn(),
    setRecoveryStatus: vi.fn(),
    ...change,
  };
  const hook = renderHook(useChartCandles, { initialProps });
  const scrollToStart = async () => {
    hear({ from: 2, to: 100 });
    await pass(120);
  };
  const show = (next: Partial<ChartCandlesOptions>) => hook.rerender({ ...initialProps, ...next });
  return { ...initialProps, view, scrollToStart, show, end: hook.unmount };
}
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const isWhole = (bars: readonly Candle[]) =>
  bars.every((bar, at) => at === 0 || bar.time - (bars[at - 1] as Candle).time === HOUR);

beforeEach(() => {
  vi.useFakeTimers({ now: NOW + 60_000 });
  vi.stubGlobal("terminal", { bridge: { history } });
  clearBarsCache();
  history.mockClear();
  held = 2200;
  failing = false;
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

describe("a broker's chart", () => {
  test("loads older bars without a gap while new bars arrive", async () => {
    const chart = panel();
    await pass(0);
    expect(chart.barsRef.current).toHaveLength(500);
    expect(chart.dataMetaRef.current).toEqual({ symbol: "XAUUSD", timeframe: "H1", dataIdentity: "a XAUUSD.m" });

    // Two hours later, the account has two more bars, so the positions of all others have moved by two.
    for (const hours of [1, 2])
      chart.barsRef.current.push({ ...(chart.barsRef.current[0] as Candle), time: NOW / 1000 + hours * HOUR });
    history.mockImplementationOnce(async ({ from_pos, count }) => {
      const positions = Array.from({ length: count }, (_, at) => from_pos + at - 2);
      return { ok: true, result: { bars: positions.reverse().map(hourly) } };
    });
    await chart.scrollToStart();
    expect(chart.barsRef.current).toHaveLength(1502);
    expect(isWhole(chart.barsRef.current)).toBe(true);
    expect(chart.needs.exhausted).toBe(false);
  });

  test("reaches the start of the history, and doesn't take a failure for the start", async () => {
    const chart = panel();
    await pass(0);
    failing = true;
    await chart.scrollToStart();
    expect(chart.setLoadingOlder).toHaveBeenLastCalledWith(false);
    failing = false;
    await chart.scrollToStart();
    expect(chart.needs.exhausted).toBe(false);
    await chart.scrollToStart();
    expect(chart.barsRef.current).toHaveLength(2200);
    expect(isWhole(chart.barsRef.current)).toBe(true);
    expect(chart.needs.exhausted).toBe(true);
    const asked = history.mock.calls.length;
    await chart.scrollToStart();
    expect(history).toHaveBeenCalledTimes(asked);
  });

  test("loads the whole history, even if the terminal was still loading it at first", async () => {
    held = 700;
    const { needs, barsRef } = panel();
    await pass(0);
    needs.need("EMA", { bars: 1700 });
    await pass(1000);
    expect(barsRef.current).toHaveLength(700);
    held = 2200;
    await pass(15_000);
    expect(barsRef.current).toHaveLength(1700);
    expect(needs.exhausted).toBe(false);
  });

  test("loads the bars that an average needs, also after a failure, and no more", async () => {
    const { needs, barsRef } = panel();
    await pass(0);
    failing = true;
    expect(needs.need("EMA", { bars: 1700 })).toBe("coming");
    await pass(1000);
    failing = false;
    expect(barsRef.current).toHaveLength(500);
    await pass(60_000);
    expect(needs.need("EMA", { bars: 1700 })).toBe("whole");
    expect(barsRef.current).toHaveLength(1700);
    expect(isWhole(barsRef.current)).toBe(true);
  });

  test("never reports a period as complete if it began before the first bar, or too many bars ago", async () => {
    const { needs, barsRef } = panel();
    const since = NOW / 1000 - 20_000 * HOUR;
    await pass(0);
    needs.need("VWAP", { since });
    await pass(60_000);
    expect(barsRef.current).toHaveLength(2200);
    expect([needs.need("VWAP", { since }), needs.need("EMA", { bars: 2500 })]).toEqual(["none", "whole"]);
    expect(needs.lacking.getState()).toEqual({ VWAP: "none" });

    held = 30_000;
    const other = panel();
    await pass(0);
    other.needs.need("VWAP", { since });
    await pass(60_000);
    expect(other.barsRef.current).toHaveLength(12_000);
    expect(other.needs.need("VWAP", { since })).toBe("none");
  });

  test("a page is requested again if a new chart interrupted the request", async () => {
    const chart = panel();
    await pass(0);
    const answer = history.getMockImplementation() as typeof history;
    history.mockImplementationOnce((request) => new Promise((late) => setTimeout(late, 500, answer(request))));
    await chart.scrollToStart();
    chart.show({ chartVersion: 2 });
    await pass(500);
    expect(chart.barsRef.current).toHaveLength(500);
    await chart.scrollToStart();
    expect(chart.barsRef.current).toHaveLength(1500);
    expect(isWhole(chart.barsRef.current)).toBe(true);
  });

  test("ignores an answer for a symbol that the chart no longer shows", async () => {
    const chart = panel();
    held = 0;
    chart.show({ symbol: "EURUSD", brokerSymbol: "EURUSD", dataIdentity: "a EURUSD" });
    await pass(0);
    expect(history.mock.calls.map(([{ symbol }]) => symbol)).toEqual(["XAUUSD.m", "EURUSD"]);
    expect(chart.view.setSeriesData).not.toHaveBeenCalled();
    expect(chart.barsRef.current).toEqual([]);
  });

  test("tries again if the terminal had no history yet", async () => {
    failing = true;
    const chart = panel();
    await pass(4000);
    expect(chart.barsRef.current).toEqual([]);
    failing = false;
    await pass(1000);
    expect(chart.barsRef.current).toHaveLength(500);
    await pass(120_000);
    expect(history).toHaveBeenCalledTimes(2);
  });

  test("shows cached bars at once, which live prices have not changed", async () => {
    const first = panel();
    await pass(0);
    (first.barsRef.current.at(-1) as Candle).close = 999;
    first.end();
    failing = true;
    const second = panel();
    expect(second.barsRef.current).toHaveLength(500);
    expect(second.barsRef.current.at(-1)?.close).toBe(11);
  });
});

describe("a chart of an account on another computer", () => {
  const serverFetch = vi.fn(async ({ url: _ }: { url: string }) => ({ status: 200, ok: true, data: { bars } }));
  const place = (local: boolean) =>
    BrokerStore.getState().setConnections([
      { id: "a", platform: "mt5", label: "a", broker: "a", state: "connected", enabled: true, local },
    ]);
  let bars: Candle[];

  beforeEach(() => {
    vi.stubGlobal("terminal", { bridge: { history }, api: { fetch: serverFetch } });
    serverFetch.mockClear();
    // Fewer bars than a bridge would return, and hours old.
    bars = [5, 6].map((position) => {
      const [time = 0, open = 0, high = 0, low = 0, close = 0, volume = 0] = hourly(position);
      return { time, open, high, low, close, volume };
    });
    place(false);
  });
  afterEach(() => BrokerStore.getState().resetBrokerAuswahl());

  test("shows the server's bars, however few, and never asks the bridge on this computer", async () => {
    const chart = panel();
    await pass(0);
    const { searchParams, pathname } = new URL(serverFetch.mock.calls[0]?.[0].url ?? "");
    expect([pathname, ...searchParams.values()]).toEqual(["/api/market/history", "XAUUSD.m", "H1", "2000"]);
    expect(chart.barsRef.current).toEqual(bars.toReversed());
    expect(chart.setDataSource).toHaveBeenLastCalledWith("server");
    expect(chart.needs.exhausted).toBe(true);
    await chart.scrollToStart();
    expect(serverFetch).toHaveBeenCalledTimes(1);
    expect(history).not.toHaveBeenCalled();

    // After days of sleep, the chart may have dropped its older bars, so the list begins later.
    chart.barsRef.current.shift();
    expect(chart.needs.need("VWAP", { since: NOW / 1000 - 100 * HOUR })).toBe("none");
  });

  test("shows only the newest upload if weeks are missing before it", async () => {
    const whole = bars;
    bars = [...whole.map((bar) => ({ ...bar, time: bar.time - 1000 * HOUR })), ...whole];
    const chart = panel();
    await pass(0);
    expect(chart.barsRef.current).toEqual(whole.toReversed());
  });

  test("tries again while the server has no bars, and uses the bridge once the account is on this computer", async () => {
    serverFetch.mockRejectedValueOnce(new Error("offline"));
    const chart = panel();
    await pass(4000);
    expect(chart.setDataSource).toHaveBeenLastCalledWith(null);
    await pass(1000);
    expect(chart.barsRef.current).toHaveLength(2);
    act(() => place(true));
    await pass(0);
    expect(chart.barsRef.current).toHaveLength(500);
    expect(chart.setDataSource).toHaveBeenLastCalledWith("broker");
    expect(chart.needs.exhausted).toBe(false);
  });
});

describe("a Bitget chart", () => {
  const crypto: Partial<ChartCandlesOptions> = {
    symbol: "BTCUSD",
    brokerConnId: null,
    cryptoBound: true,
    cryptoSourceSupported: true,
    bitgetMarketType: "spot",
  };
  /** Returns hourly candles up to the requested end, or up to now. */
  const respond = vi.fn((url: URL) => {
    const end = Number(url.searchParams.get("endTime") ?? NOW + 1);
    const newest = Math.ceil((NOW / 1000 - (end - 1) / 1000) / HOUR);
    const rows = Array.from({ length: Number(url.searchParams.get("limit")) }, (_, at) => hourly(newest + at));
    return Response.json({ code: "00000", data: rows.map(([time = 0, ...rest]) => [String(time * 1000), ...rest]) });
  });
  beforeEach(() => vi.stubGlobal("fetch", async (url: string) => respond(new URL(url))));

  test("redraws only the bars that have changed", async () => {
    const chart = panel(crypto);
    await pass(0);
    expect(chart.setDataSource).toHaveBeenLastCalledWith("bitget");
    expect(chart.setRecoveryStatus).toHaveBeenLastCalledWith("ready");
    (chart.barsRef.current.at(-1) as Candle).high = 13;
    chart.barsRef.current[498] = { ...(chart.barsRef.current[498] as Candle), close: 9 };
    await pass(15_000);
    expect(chart.view.setSeriesData.mock.calls.map(([, from]) => from)).toEqual([0, 498]);
    expect(chart.view.fitView).toHaveBeenCalledTimes(1);
  });

  test("requests nothing for a coin without candles, and reports no interruption", async () => {
    const chart = panel({ ...crypto, symbol: "PEPEUSD" });
    await pass(60_000);
    expect(vi.mocked(chart.setRecoveryStatus).mock.calls).toEqual([[null]]);
  });

  test("has no gap after weeks without a network, even if the user scrolls back", async () => {
    const rows = Array.from({ length: 500 }, (_, at) => hourly(3000 + at));
    const old = rows.map(([time = 0, ...rest]) => [String(time * 1000), ...rest]);
    respond.mockImplementationOnce(() => Response.json({ code: "00000", data: old }));
    const chart = panel(crypto);
    await pass(0);
    // At first, neither the recent candles nor the archive contain older ones.
    for (const _ of [1, 2]) respond.mockImplementationOnce(() => Response.json({ code: "00000", data: [] }));
    await chart.scrollToStart();
    expect(chart.needs.exhausted).toBe(true);
    await pass(15_000);
    expect(chart.needs.exhausted).toBe(false);
    await chart.scrollToStart();
    expect(chart.barsRef.current).toHaveLength(1200);
    expect(isWhole(chart.barsRef.current)).toBe(true);
  });

  test("doesn't load a history of too many pages, and all charts share one limit for requests", async () => {
    const [one, other] = [panel(crypto), panel(crypto)];
    await pass(0);
    expect(one.needs.need("Profil", { since: NOW / 1000 - 13_000 * HOUR })).toBe("none");
    const asked = respond.mock.calls.length;
    await pass(3000);
    expect(respond).toHaveBeenCalledTimes(asked);
    for (const { needs } of [one, other]) needs.need("EMA", { bars: 6500 });
    await pass(3000);
    expect(respond.mock.calls.length - asked).toBeLessThanOrEqual(4);
    await pass(20_000);
    expect(respond.mock.calls.length - asked).toBeLessThanOrEqual(16);
    for (const { needs } of [one, other]) expect(needs.need("EMA", { bars: 6500 })).toBe("whole");
  });

  test("a rate limit delays older pages, but doesn't count as the end of the history", async () => {
    const chart = panel(crypto);
    await pass(0);
    respond.mockImplementationOnce(() => new Response("", { status: 429 }));
    await chart.scrollToStart();
    const limited = respond.mock.calls.length;
    await chart.scrollToStart();
    expect(respond).toHaveBeenCalledTimes(limited);
    await pass(60_000);
    expect(chart.barsRef.current).toHaveLength(700);
    expect(isWhole(chart.barsRef.current)).toBe(true);
    expect(chart.needs.exhausted).toBe(false);
  });
});
