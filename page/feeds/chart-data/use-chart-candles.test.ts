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
/** What the account has: one bar an hour, 0 being the running one. */
const hourly = (position: number): number[] => [NOW / 1000 - position * HOUR, 10, 12, 8, 11, 5];

let held: number;
let failing: boolean;
const history = vi.fn(async ({ from_pos, count }: { from_pos: number; count: number; symbol: string }) => {
  if (failing) return { ok: false, error: "RPC timeout: method=history" };
  const positions = Array.from({ length: Math.max(0, Math.min(count, held - from_pos)) }, (_, at) => from_pos + at);
  return { ok: true, result: { bars: positions.reverse().map(hourly) } };
});

/** A chart panel as far as the loader sees it. */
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
  test("pages back without a hole while live bars come in, and keeps the view on the same candles", async () => {
    const chart = panel();
    await pass(0);
    expect(chart.barsRef.current).toHaveLength(500);
    expect(chart.dataMetaRef.current).toEqual({ symbol: "XAUUSD", timeframe: "H1", dataIdentity: "a XAUUSD.m" });

    // Two hours later the account's positions have moved on by as many bars.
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

  test("reaches the start of the history, though not by a failure", async () => {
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

  test("has the whole history of a terminal that was still fetching it", async () => {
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

  test("loads what an average leans on, also after a failure, and no more", async () => {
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

  test("of a period that began before the account's bars, or thousands of them ago, it never says that it is whole", async () => {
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

  test("a page that a new chart interrupted is asked for again", async () => {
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

  test("shows nothing of a symbol that was left meanwhile", async () => {
    const chart = panel();
    held = 0;
    chart.show({ symbol: "EURUSD", brokerSymbol: "EURUSD", dataIdentity: "a EURUSD" });
    await pass(0);
    expect(history.mock.calls.map(([{ symbol }]) => symbol)).toEqual(["XAUUSD.m", "EURUSD"]);
    expect(chart.view.setSeriesData).not.toHaveBeenCalled();
    expect(chart.barsRef.current).toEqual([]);
  });

  test("asks again when the terminal had no history yet", async () => {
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

  test("comes back at once with what it showed a minute ago, untouched by live prices", async () => {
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

describe("a chart of an account whose bridge runs elsewhere", () => {
  const serverFetch = vi.fn(async ({ url: _ }: { url: string }) => ({ status: 200, ok: true, data: { bars } }));
  const place = (local: boolean) =>
    BrokerStore.getState().setConnections([
      { id: "a", platform: "mt5", label: "a", broker: "a", state: "connected", enabled: true, local },
    ]);
  let bars: Candle[];

  beforeEach(() => {
    vi.stubGlobal("terminal", { bridge: { history }, api: { fetch: serverFetch } });
    serverFetch.mockClear();
    // Fewer than a bridge would give, and hours old.
    bars = [5, 6].map((position) => {
      const [time = 0, open = 0, high = 0, low = 0, close = 0, volume = 0] = hourly(position);
      return { time, open, high, low, close, volume };
    });
    place(false);
  });
  afterEach(() => BrokerStore.getState().resetBrokerAuswahl());

  test("shows what the server has, however little, and never asks the bridge here", async () => {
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

    // What live prices renew after days of sleep is a list that begins later.
    chart.barsRef.current.shift();
    expect(chart.needs.need("VWAP", { since: NOW / 1000 - 100 * HOUR })).toBe("none");
  });

  test("asks again while the server has nothing, and turns to the bridge once the account is here", async () => {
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
  /** Answers with whole hours up to the end, or to now. */
  const respond = vi.fn((url: URL) => {
    const end = Number(url.searchParams.get("endTime") ?? NOW + 1);
    const newest = Math.ceil((NOW / 1000 - (end - 1) / 1000) / HOUR);
    const rows = Array.from({ length: Number(url.searchParams.get("limit")) }, (_, at) => hourly(newest + at));
    return Response.json({ code: "00000", data: rows.map(([time = 0, ...rest]) => [String(time * 1000), ...rest]) });
  });
  beforeEach(() => vi.stubGlobal("fetch", async (url: string) => respond(new URL(url))));

  test("writes only the end when only the end changed", async () => {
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

  test("of a coin without a chart it asks for nothing, and tells of no interruption", async () => {
    const chart = panel({ ...crypto, symbol: "PEPEUSD" });
    await pass(60_000);
    expect(vi.mocked(chart.setRecoveryStatus).mock.calls).toEqual([[null]]);
  });

  test("after weeks without a network it is as whole as a new one, also for who looks back", async () => {
    const rows = Array.from({ length: 500 }, (_, at) => hourly(3000 + at));
    const old = rows.map(([time = 0, ...rest]) => [String(time * 1000), ...rest]);
    respond.mockImplementationOnce(() => Response.json({ code: "00000", data: old }));
    const chart = panel(crypto);
    await pass(0);
    // Neither the recent candles nor the archive.
    for (const _ of [1, 2]) respond.mockImplementationOnce(() => Response.json({ code: "00000", data: [] }));
    await chart.scrollToStart();
    expect(chart.needs.exhausted).toBe(true);
    await pass(15_000);
    expect(chart.needs.exhausted).toBe(false);
    await chart.scrollToStart();
    expect(chart.barsRef.current).toHaveLength(1200);
    expect(isWhole(chart.barsRef.current)).toBe(true);
  });

  test("asks for nothing that would take too many pages, and for the rest at a pace that all charts share", async () => {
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

  test("a rate limit holds older pages back without ending the history", async () => {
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
