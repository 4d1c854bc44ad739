import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { ChartOverlayProps } from "../../../chart/contract";
import { installHost, serverOf } from "../../../state/test-host";
import { WhaleTradeMarkers } from "./WhaleTradeMarkers";

const layer = vi.hoisted(() => ({ shown: [] as unknown[] }));
const showMarkers = vi.hoisted(() => (markers: unknown[]) => {
  layer.shown = markers;
});
vi.mock("../../../chart/use-series-markers", () => ({ useSeriesMarkers: () => showMarkers }));

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test("markers stay after two failed requests, disappear after the third, and are shown only if an exchange with the coin is connected", async () => {
  vi.useFakeTimers();
  const trade = { zeit: new Date(300_000).toISOString(), coin: "BTC", seite: "kauf", usd: 2e6 };
  let fails = false;
  const answer = () => {
    if (fails) throw 500;
    return { ballungen: [], positionen: [], trades: [trade] };
  };
  const server = serverOf({ "/api/whale/wale": answer });
  installHost({ api: server });
  const pass = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));
  const chart = { seriesRef: { current: {} }, barsRef: { current: [{ time: 60 }] }, chartVersion: 1, barsTick: 0 };
  const show = (symbol: string, connected = true) => (
    <WhaleTradeMarkers {...({ ...chart, symbol, crypto: { connected } } as unknown as ChartOverlayProps)} />
  );

  const { rerender } = render(show("BTCUSDT"));
  await pass();
  expect(server.asked).toEqual(["GET /api/whale/wale?coin=BTC&stunden=24"]);
  expect(layer.shown).toHaveLength(1);
  fails = true;
  await pass(120_000);
  expect(layer.shown).toHaveLength(1);
  await pass(60_000);
  expect(layer.shown).toEqual([]);
  fails = false;
  await pass(60_000);
  expect(layer.shown).toHaveLength(1);

  fireEvent.change(screen.getByRole("combobox"), { target: { value: "0" } });
  expect(layer.shown).toEqual([]);
  expect(localStorage.getItem("wal.chart.anzeige")).toBe("aus");
  for (const other of [show("EURUSD"), show("BTCUSDT", false)]) {
    rerender(other);
    expect(screen.queryByRole("combobox")).toBeNull();
  }
});
