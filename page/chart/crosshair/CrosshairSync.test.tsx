import { cleanup, render } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { AccountClockStore } from "../../state/accounts/account-clock";
import type { ChartOverlayProps } from "../contract";
import { CrosshairSync } from "./CrosshairSync";

afterEach(cleanup);

const HOUR = 3600;
const TEN = 1_700_000 * HOUR;

interface Options {
  timeframe?: number;
  from?: number;
  account?: string;
}

/**
 * Renders `CrosshairSync` with a fake chart. `chart.at` tells where the crosshair was set; `point` moves the pointer.
 */
function showChart(
  panelId: string,
  symbol: string,
  { timeframe = HOUR, from = TEN - 50 * timeframe, account }: Options = {},
) {
  let listener = (_: unknown) => {};
  const bars = Array.from({ length: 60 }, (_, at) => ({ time: from + at * timeframe }));
  const chart = { at: null as null | [price: number, time: number], puts: 0 };
  const kit = {
    subscribeCrosshairMove: (next: typeof listener) => {
      listener = next;
    },
    unsubscribeCrosshairMove: () => {},
    timeScale: () => ({ getVisibleRange: () => ({ from: bars[10]?.time, to: bars.at(-1)?.time }) }),
    setCrosshairPosition: (price: number, time: number) => {
      chart.at = [price, time];
      chart.puts++;
      // The chart library reports the new position like a move of the pointer, but without a `sourceEvent`.
      listener({ point: { x: 1, y: 1 }, time });
    },
    clearCrosshairPosition: () => {
      chart.at = null;
    },
  };
  const props = {
    panelId,
    symbol,
    chartVersion: 1,
    dataSource: account ? "broker" : "bitget",
    brokerBinding: account ? { connectionId: account } : null,
    chartRef: { current: kit },
    seriesRef: { current: { coordinateToPrice: (y: number) => 3000 - y } },
    barsRef: { current: bars },
    onFrame: () => () => {},
  } as unknown as ChartOverlayProps;
  const view = render(<CrosshairSync {...props} />);
  return {
    chart,
    leave: () => view.unmount(),
    point: (time?: number, y = 1000, paneIndex = 0) =>
      listener(time === undefined ? {} : { point: { x: 1, y }, time, paneIndex, sourceEvent: {} }),
  };
}

test("all charts of a coin show the same crosshair, whatever their timeframes, and hide it together", () => {
  const five = showChart("a", "BTCUSD", { timeframe: 300, from: TEN });
  const hour = showChart("b", "BTCUSDT");
  const other = showChart("c", "ETHUSD");
  five.point(TEN + 37 * 60);
  expect([hour.chart.at, other.chart.at, five.chart.puts]).toEqual([[2000, TEN], null, 0]);
  five.point();
  expect(hour.chart.at).toBeNull();
  five.point(TEN);
  five.point(TEN, 500, 1);
  expect(hour.chart.at).toBeNull();
  five.point(TEN);
  five.leave();
  expect(hour.chart.at).toBeNull();
});

test("a time out of view isn't shown, and a time after the last bar is shown on the last bar", () => {
  const source = showChart("a", "XAUUSD");
  const hour = showChart("b", "XAUUSD");
  source.point(TEN - 45 * HOUR);
  expect(hour.chart.at).toBeNull();
  source.point(TEN + 99 * HOUR);
  expect(hour.chart.at).toEqual([2000, TEN + 9 * HOUR]);
});

test("the chart of an account whose clock is three hours ahead shows the same moment", () => {
  AccountClockStore.setState({ ahead: { mt: 3 * HOUR } });
  const account = showChart("a", "BTCUSD", { account: "mt" });
  const exchange = showChart("b", "BTCUSDT");
  account.point(TEN);
  expect(exchange.chart.at?.[1]).toBe(TEN - 3 * HOUR);
  exchange.point(TEN - 3 * HOUR, 900);
  expect(account.chart.at).toEqual([2100, TEN]);
});
