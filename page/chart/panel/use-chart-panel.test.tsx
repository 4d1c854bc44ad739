import { act, cleanup, render } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Tick } from "../../../src/page-api/types";
import { BrokerStore } from "../../state/accounts/broker-store";
import { setCryptoCatalogue } from "../../state/accounts/symbols/crypto-catalogue";
import { placeholderSymbol } from "../../state/accounts/symbols/read-symbols";
import { SymbolListsStore } from "../../state/accounts/symbols/symbol-lists";
import { clearBarsCache } from "../../state/prices/bars-cache";
import { AuthStore } from "../../state/server/auth-store";
import { installHost, later, pushChannel, serverOf } from "../../state/test-host";
import { sendEvent } from "../../state/window-events";
import { ChartToolsStore } from "../../state/workspace/chart-tools-store";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { QUICK_EMA_COLORS } from "../chart-look";
import { ChartPrefsStore } from "../chart-prefs-store";
import type { ChartPanelModel } from "../contract";
import { account, letChartsRun } from "../price-chart/test-kit";
import { SwingLevelsStore } from "../swing-levels-store";
import { useChartPanel } from "./use-chart-panel";

const NOW = Date.parse("2026-03-04T10:07:30Z");
/** The price of each symbol. They differ a lot, so that a test notices a price of the wrong symbol. */
const PRICES: Record<string, number> = { EURUSD: 1.1, XAUUSD: 3000 };

const ticks = pushChannel<Tick>();
let panel: ChartPanelModel;
let renders = 0;
let answer = Promise.resolve();
let held: number;

function Panel() {
  panel = useChartPanel({ panelId: "p", symbol: "EURUSD", timeframe: "M15" });
  renders++;
  return <div ref={panel.overlay.containerRef} />;
}

const wait = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));
const lastClose = () => panel.overlay.barsRef.current.at(-1)?.close;

beforeEach(async () => {
  held = 200;
  clearBarsCache();
  vi.useFakeTimers({ now: NOW });
  letChartsRun();
  installHost({
    bridge: {
      onTick: ticks.on,
      subscribeTicks: async () => ({ ok: true, result: {} }),
      symbols: async () => ({ ok: true, result: { symbols: Object.keys(PRICES).map(placeholderSymbol) } }),
      history: async ({ symbol, timeframe, count, from_pos = 0 }) => {
        await answer;
        const length = timeframe === "M1" ? 60 : 900;
        const newest = Math.floor(Date.now() / 1000 / length) * length;
        const price = PRICES[symbol as string] ?? 0;
        const first = Math.min(held, Number(from_pos) + Number(count));
        const bars = Array.from({ length: Math.max(0, first - Number(from_pos)) }, (_, at) => {
          return [newest - (first - 1 - at) * length, price, price, price, price, 1];
        });
        return { ok: true, result: { bars } };
      },
    },
  });
  SymbolGroupStore.getState().setPanelSymbol("p", "EURUSD");
  BrokerStore.getState().setConnections([account]);
  BrokerStore.getState().setActiveBroker(account);
  BrokerStore.getState().setSymbols(Object.keys(PRICES).map(placeholderSymbol));
  render(<Panel />);
  await wait(100);
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test("neither a poll of the connections nor a price creates a new chart or renders the panel", async () => {
  expect(panel).toMatchObject({ hasRealCandles: true, streamStatus: "opening", overlay: { digits: 5 } });
  const chart = panel.overlay.chartRef.current;
  ticks.send({ connection_id: "c", symbol: "EURUSD", bid: 1.1, ask: 1.10002, time: null });
  await wait(50);
  expect(panel.streamStatus).toBe("live");
  BrokerStore.getState().setConnections([{ ...account }]);
  await wait();
  const before = renders;
  for (let at = 0; at < 50; at++) {
    ticks.send({ connection_id: "c", symbol: "EURUSD", bid: 1.10001, ask: 1.10002, time: null });
    await wait(20);
  }
  expect(lastClose()).toBeCloseTo(1.100015, 9);
  expect(renders).toBe(before);
  expect(panel.overlay.chartRef.current).toBe(chart);
});

test("the menu opens the indicator picker in the first chart if there is no main chart", () => {
  act(() => sendEvent("brantel:open-indicator-picker"));
  expect(panel.openDialogs).toHaveProperty("indicatorPicker");
});

test("live prices are means of bid and ask, so they don't change the number of decimals", async () => {
  for (const minutes of [0, 15, 15]) {
    await wait(minutes * 60_000);
    ticks.send({ connection_id: "c", symbol: "EURUSD", bid: 1.10001, ask: 1.10002, time: null });
    await wait(50);
  }
  expect(panel.overlay.barsRef.current).toHaveLength(202);
  expect(panel.overlay.digits).toBe(5);
});

test("a chart that was scrolled back shows the newest candles when auto-scroll is switched on", async () => {
  // The margin has more bars than the visible range.
  act(() => ChartToolsStore.getState().setRandRechts(100));
  const kit = panel.overlay.chartRef.current;
  kit?.applyOptions({ autoSize: false });
  kit?.resize(600, 400, true);
  const scale = kit?.timeScale();
  scale?.setVisibleLogicalRange({ from: 20, to: 80 });
  await wait(50);
  act(() => panel.setAutoScroll(true));
  await wait(50);
  const { from = 0, to = 0 } = scale?.getVisibleLogicalRange() ?? {};
  const newest = panel.overlay.barsRef.current.length - 1;
  expect(from).toBeLessThan(newest - 25);
  expect(to).toBeGreaterThan(newest);
  expect(to - from).toBeCloseTo(60);
});

test("the toolbar's EMA 200 is drawn only after enough bars are loaded", async () => {
  held = 2000;
  act(() => panel.setSymbol("XAUUSD"));
  await wait(100);
  act(() => ChartToolsStore.getState().toggleIndicator("ema-200"));
  const line = () =>
    panel.overlay.chartRef.current
      ?.panes()[0]
      ?.getSeries()
      .find((series) => {
        const options = series.options();
        return "color" in options && options.color === QUICK_EMA_COLORS[200];
      });
  expect([panel.overlay.barsRef.current.length, line()?.data().length]).toEqual([500, 0]);
  expect(panel.overlay.lackingStore.getState()).toEqual({ "EMA 200": "coming" });
  await wait(1000);
  // The line begins at the 200th bar, so it has 1301 points.
  expect([panel.overlay.barsRef.current.length, line()?.data().length]).toEqual([1500, 1301]);
  expect(panel.overlay.lackingStore.getState()).toEqual({});

  // The next chart loads enough bars for the EMA 200 at once.
  act(() => panel.setSymbol("EURUSD"));
  await wait(50);
  expect([panel.overlay.barsRef.current.length, line()?.data().length]).toEqual([1000, 801]);
  act(() => ChartToolsStore.getState().toggleIndicator("ema-200"));
});

test("another type of chart keeps the bars; another symbol begins without bars", async () => {
  const { barsRef, chartVersion } = panel.overlay;
  const bars = barsRef.current;
  act(() => ChartPrefsStore.getState().setKind("p", "line"));
  expect(panel.overlay.chartVersion).toBe(chartVersion + 1);
  expect(barsRef.current).toBe(bars);
  expect(panel.overlay.seriesRef.current?.data()).toHaveLength(200);

  act(() => panel.setSymbol("XAUUSD"));
  expect(lastClose()).toBeUndefined();
  await wait(6000);
  expect(lastClose()).toBe(3000);
  expect([...SwingLevelsStore.getState().levels]).toMatchObject([["p", { refPrice: 3000 }]]);
});

test("another type of chart keeps the visible range of bars and prices", async () => {
  const show = async () => {
    panel.overlay.chartRef.current?.applyOptions({ autoSize: false });
    panel.overlay.chartRef.current?.resize(400, 300, true);
    await wait(100);
  };
  const seen = () => ({
    bars: panel.overlay.chartRef.current?.timeScale().getVisibleLogicalRange(),
    prices: panel.overlay.seriesRef.current?.priceScale().getVisibleRange(),
  });
  await show();
  panel.overlay.chartRef.current?.timeScale().setVisibleLogicalRange({ from: 40, to: 90 });
  panel.overlay.seriesRef.current?.priceScale().setVisibleRange({ from: 1, to: 1.5 });
  await wait(100);
  const before = seen();
  expect(before.bars?.to).toBeCloseTo(90);
  // The second change comes while the chart has no size, as behind another tab.
  for (const kind of ["area", "candles"] as const) act(() => ChartPrefsStore.getState().setKind("p", kind));
  await show();
  expect(seen().bars?.from).toBeCloseTo(before.bars?.from ?? 0);
  expect(seen().bars?.to).toBeCloseTo(90);
  expect(seen().prices).toEqual(before.prices);
});

test("an account's 0 decimals count only together with a price step of 1", () => {
  const digitsAt = (more: object) => {
    const symbols = [{ ...placeholderSymbol("EURUSD"), digits: 0, ...more }];
    act(() => SymbolListsStore.setState({ lists: new Map([["c", { symbols, truncated: false, error: null }]]) }));
    return panel.overlay.digits;
  };
  expect([digitsAt({ point: 1 }), digitsAt({ point: 0 }), digitsAt({})]).toEqual([0, 5, 5]);
});

test("the old candles stay visible until those of a new timeframe are loaded, but not for a new symbol", async () => {
  const charts = () => panel.overlay.containerRef.current?.childElementCount;
  const late = later<void>();
  answer = late.promise;
  for (const timeframe of ["H1", "M5"]) {
    act(() => panel.setTimeframe(timeframe));
    await wait(1000);
    expect([charts(), panel.hasRealCandles, lastClose()]).toEqual([2, false, undefined]);
  }
  late.settle();
  await wait(100);
  expect([charts(), panel.hasRealCandles, lastClose()]).toEqual([1, true, 1.1]);

  answer = new Promise(() => {});
  act(() => panel.setTimeframe("M15"));
  act(() => panel.setSymbol("XAUUSD"));
  expect(charts()).toBe(1);
  answer = Promise.resolve();
});

test("after some time without prices, the stream is stale, and with the next price live again", async () => {
  await wait(25_000);
  expect(panel.streamStatus).toBe("stale");
  ticks.send({ connection_id: "c", symbol: "EURUSD", bid: 1.1, ask: 1.1, time: null });
  await wait(5000);
  expect(panel.streamStatus).toBe("live");
});

test("after the computer has slept, the chart gets the missing bars", async () => {
  const price = () => ticks.send({ connection_id: "c", symbol: "EURUSD", bid: 1.2, ask: 1.2, time: null });
  price();
  await wait(50);
  vi.setSystemTime(NOW + 8 * 3_600_000);
  price();
  await wait(200);
  const drawn = panel.overlay.seriesRef.current?.data() ?? [];
  expect(drawn).toHaveLength(200 + 8 * 4);
  expect(drawn.at(-2)).toMatchObject({ close: 1.1 });
  expect(drawn.at(-1)).toMatchObject({ time: (Math.floor(NOW / 900_000) + 32) * 900, close: 1.2 });
});

test("after the computer has slept, the chart gets the missing bars even if no price arrives", async () => {
  vi.setSystemTime(NOW + 8 * 3_600_000);
  await wait(5000);
  expect(panel.overlay.seriesRef.current?.data()).toHaveLength(200 + 8 * 4);
});

test("after months of sleep, a chart has no gap, even if older bars are loaded", async () => {
  const isWhole = () =>
    panel.overlay.barsRef.current.every(({ time }, at, all) => time - (all[at - 1]?.time ?? time - 900) === 900);
  held = 100_000;
  vi.setSystemTime(NOW + 80 * 86_400_000);
  await wait(5000);
  expect([panel.overlay.barsRef.current.length, isWhole()]).toEqual([5000, true]);
  panel.overlay.need("EMA", { bars: 9000 });
  await wait(1000);
  expect([panel.overlay.barsRef.current.length, isWhole()]).toEqual([9000, true]);
});

test("while another computer hasn't uploaded its last hours, the chart says so, and suggests no stops", async () => {
  const ended = Math.floor(NOW / 900_000) * 900 - 4 * 3600;
  let uploaded = ended;
  const server = serverOf({
    "/api/market/history": ({ url }) => {
      const { searchParams } = new URL(url);
      const length = searchParams.get("tf") === "M1" ? 60 : 900;
      const count = Number(searchParams.get("limit"));
      const prices = { open: 1.1, high: 1.1, low: 1.1, close: 1.1 };
      return {
        bars: Array.from({ length: count }, (_, at) => ({ time: uploaded - (count - at) * length, ...prices })),
      };
    },
  });
  installHost({ ...window.terminal, api: server });
  act(() => BrokerStore.getState().setConnections([{ ...account, local: false }]));
  const price = async (bid: number) => {
    act(() => ticks.send({ connection_id: "c", symbol: "EURUSD", bid, ask: bid + 0.0002, time: null }));
    await wait(1000);
  };
  for (const bid of [1.2, 1.2001, 1.2002, 1.2003]) await price(bid);
  expect(lastClose()).toBeCloseTo(1.2004);
  const levels = () => SwingLevelsStore.getState().levels.size;
  expect([panel.gapAfter, levels()]).toEqual([ended, 0]);

  uploaded += 4 * 3600;
  for (let seconds = 0; seconds < 330; seconds++) await price(1.2 + seconds / 10_000);
  expect([panel.gapAfter, levels()]).toEqual([null, 1]);
  const times = panel.overlay.barsRef.current.map(({ time }) => time);
  expect(times.every((time, at) => at === 0 || time - (times[at - 1] ?? 0) === 900)).toBe(true);
});

test("while an exchange's candles have a gap, the chart suggests no stops", async () => {
  const newest = Math.floor(NOW / 900_000);
  const rows = [9, 8, 7, 1, 0].map((ago) => [(newest - ago) * 900_000, 5, 6, 4, 5, 1].map(String));
  vi.stubGlobal("fetch", async () => Response.json({ code: "00000", data: rows }));
  AuthStore.setState({ authenticated: true, userId: "u" });
  setCryptoCatalogue(["BTCUSDT"], ["BTCUSDT"], "bitget");
  const bitget = { ...account, id: "crypto-bitget", platform: "crypto", broker: "Bitget" };
  act(() => {
    BrokerStore.getState().setConnections([bitget]);
    BrokerStore.getState().setActiveBroker(bitget);
    BrokerStore.getState().setSymbols([placeholderSymbol("BTCUSD")]);
  });
  act(() => panel.setSymbol("BTCUSD"));
  await wait(1000);
  const levels = () => [...SwingLevelsStore.getState().levels.values()];
  expect([panel.recoveryHint, levels()]).toMatchObject([null, [{ refPrice: 5 }]]);
  await wait(25_000);
  expect([panel.recoveryHint, levels()]).toEqual(["gap", []]);
});

test("the stream becomes stale even if the computer's clock was set back", async () => {
  ticks.send({ connection_id: "c", symbol: "EURUSD", bid: 1.1, ask: 1.1, time: null });
  await wait(5000);
  expect(panel.streamStatus).toBe("live");
  vi.setSystemTime(Date.now() - 3_600_000);
  await wait(25_000);
  expect(panel.streamStatus).toBe("stale");
});
