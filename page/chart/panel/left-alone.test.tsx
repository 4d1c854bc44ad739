import { act, cleanup, render } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Tick } from "../../../src/page-api/types";
import { createMarket, type PriceProcess } from "../../../standins/market";
import type { BrokerClock } from "../../../standins/types";
import { BrokerStore } from "../../state/accounts/broker-store";
import { placeholderSymbol } from "../../state/accounts/symbols/read-symbols";
import { installHost, pushChannel } from "../../state/test-host";
import type { ChartPanelModel } from "../contract";
import { account, letChartsRun } from "../price-chart/test-kit";
import { useChartPanel } from "./use-chart-panel";

/** How far the account's clock is ahead of UTC. Most brokers' clocks are ahead. */
const HOURS_AHEAD = 2;
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

const ticks = pushChannel<Tick>();
let market: PriceProcess;
let panel: ChartPanelModel;

beforeEach(() => {
  vi.useFakeTimers();
  letChartsRun();
  const clock = { now: () => Date.now(), set: () => {}, speed: () => {}, every: () => () => {} };
  market = createMarket({ seed: 7, clock });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

async function open(symbol: string, now: string, timeframe = "M1", ahead: BrokerClock = HOURS_AHEAD): Promise<void> {
  vi.setSystemTime(now);
  const symbols = [placeholderSymbol(symbol)];
  installHost({
    bridge: {
      onTick: ticks.on,
      subscribeTicks: async () => ({ ok: true, result: {} }),
      symbols: async () => ({ ok: true, result: { symbols } }),
      history: async ({ timeframe, count, from_pos }) => {
        const wanted = Number(count) + Number(from_pos);
        const bars = market.bars(symbol, String(timeframe), wanted, undefined, ahead);
        return { ok: true, result: { bars: bars.slice(0, bars.length - Number(from_pos)) } };
      },
    },
  });
  BrokerStore.getState().setConnections([account]);
  BrokerStore.getState().setActiveBroker(account);
  BrokerStore.getState().setSymbols(symbols);
  function Panel() {
    panel = useChartPanel({ panelId: "p", symbol, timeframe });
    return <div ref={panel.overlay.containerRef} />;
  }
  render(<Panel />);
  panel.overlay.chartRef.current?.applyOptions({ autoSize: false });
  panel.overlay.chartRef.current?.resize(1000, 400, true);
  await act(() => vi.advanceTimersByTimeAsync(100));
  expect(panel.hasRealCandles).toBe(true);
}

/** Lets time pass quickly. While the market is open, each step brings a new price. */
async function pass(symbol: string, ms: number, stepMs = 20_000): Promise<void> {
  const end = Date.now() + ms;
  while (Date.now() < end) {
    vi.setSystemTime(Date.now() + stepMs - 5000);
    const quote = market.isOpen(symbol) && market.quote(symbol);
    if (quote) ticks.send({ connection_id: "c", symbol, bid: quote.bid, ask: quote.ask, time: quote.time });
    await act(() => vi.advanceTimersByTimeAsync(5000));
  }
}

const sleep = (ms: number) => vi.setSystemTime(Date.now() + ms);

function expectBars(symbol: string, timeframe = "M1", ahead: BrokerClock = HOURS_AHEAD): void {
  const bars = panel.overlay.barsRef.current;
  const own = market.bars(symbol, timeframe, bars.length, undefined, ahead);
  const plain = own.map(([time, o, high, low, close, volume]) => ({ time, open: o, high, low, close, volume }));
  expect(bars.at(-1)?.time).toBe(plain.at(-1)?.time);
  expect(bars.slice(0, -1)).toEqual(plain.slice(0, -1));
  const drawn = panel.overlay.seriesRef.current?.data() ?? [];
  expect(drawn.map(({ time }) => time)).toEqual(plain.map(({ time }) => time));
}

function expectPlace(): void {
  const range = panel.overlay.chartRef.current?.timeScale().getVisibleLogicalRange();
  const room = (range?.to ?? 0) - (panel.overlay.barsRef.current.length - 1);
  expect(room).toBeGreaterThan(11);
  expect(room).toBeLessThan(80);
}

// 2026-03-06 is a Friday.
test.each<[string, string, string, (symbol: string) => Promise<void>]>([
  ["a weekend", "EURUSD", "2026-03-06T21:30:10Z", (symbol) => pass(symbol, 2 * 24 * HOUR, HOUR)],
  ["an index's daily break", "SPX500", "2026-03-04T20:40:10Z", (symbol) => pass(symbol, HOUR)],
  ["a night's sleep of the computer", "EURUSD", "2026-03-04T20:10:10Z", async () => void sleep(8 * HOUR)],
])("after %s, a chart shows the account's bars, with the newest in view", async (_, symbol, start, rest) => {
  await open(symbol, start);
  await pass(symbol, 35 * MINUTE);
  await rest(symbol);
  await pass(symbol, 10 * MINUTE);
  expectBars(symbol);
  expectPlace();
});

test.each(["M1", "M30"])(
  "when clocks go back in autumn, a chart of %s has the same bars for the repeated hour as the account",
  async (timeframe) => {
    await open("BTCUSD", "2026-11-01T05:40:10Z", timeframe, "newYorkClose");
    await pass("BTCUSD", 25 * MINUTE);
    for (let half = 0; half < 2; half++) {
      expectBars("BTCUSD", timeframe, "newYorkClose");
      await pass("BTCUSD", 30 * MINUTE);
    }
  },
);
