import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installHost, later, serverOf } from "../../state/test-host";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { AiForecastPanel } from "./AiForecastPanel";

const FORECAST = { expected: 2700.5, lower: 2690, upper: 2710, lastClose: 2698, confidence: 64, backend: "Trend" };

let answer: (tf: string) => unknown;
let bars: number;
let bodies: { tf: string; bars: { v: number }[] }[];

beforeEach(() => {
  bars = 60;
  bodies = [];
  const server = serverOf({
    "/api/market/candles": () => ({
      candles: Array.from({ length: bars }, (_, at) => {
        return { time: new Date(at * 3_600_000).toISOString(), open: 1, high: 1, low: 1, close: 1 };
      }),
    }),
    "/api/bridge/predictions": ({ body }) => {
      bodies.push(body as (typeof bodies)[number]);
      return answer((body as { tf: string }).tf);
    },
  });
  installHost({ api: server });
  SymbolGroupStore.getState().setGroupSymbol("blue", "XAUUSD");
  SymbolGroupStore.getState().setGroupTimeframe("blue", "H1");
});
afterEach(cleanup);

test("a late answer for the previous timeframe is not shown", async () => {
  const first = later<unknown>();
  answer = (tf) => (tf === "H1" ? first.promise : { forecast: FORECAST });
  render(<AiForecastPanel />);
  await vi.waitFor(() => expect(bodies).toHaveLength(1));
  expect([bodies[0]?.bars.length, bodies[0]?.bars[0]?.v]).toEqual([60, 0]);
  act(() => SymbolGroupStore.getState().setGroupTimeframe("blue", "M15"));
  await vi.waitFor(() => screen.getByText("2700.50"));
  first.settle({ forecast: { ...FORECAST, expected: 1 } });
  await act(async () => {});
  screen.getByText("Prognose · XAUUSD · M15");
  screen.getByText("2690.00 – 2710.00");
});

test.each([
  ["too few candles", 59, () => null, /nicht genug Chartdaten/],
  ["an offline model", 60, () => ({ reason: "tavrin_brain_offline" }), /nicht erreichbar/],
  ["a busy model", 60, () => ({ reason: "busy" }), /derzeit nicht verfügbar/],
  ["a failed request", 60, () => Promise.reject(500), /derzeit nicht verfügbar/],
  ["an incomplete forecast", 60, () => ({ forecast: { expected: 1 } }), /derzeit nicht verfügbar/],
])("the panel reports %s, and the user can try again", async (_, count, reply, text) => {
  bars = count;
  answer = reply;
  render(<AiForecastPanel />);
  await vi.waitFor(() => screen.getByText(text));
  expect(bodies).toHaveLength(count < 60 ? 0 : 1);
  bars = 60;
  answer = () => ({ forecast: FORECAST });
  fireEvent.click(screen.getByRole("button", { name: "Erneut versuchen" }));
  await vi.waitFor(() => screen.getByText("2700.50"));
});
