import { act, cleanup, render } from "@testing-library/react";
import type { ComponentType } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ChartOverlayProps } from "../../chart/contract";
import { TEST_STYLE } from "../../chart/price-chart/test-kit";
import { ChartNoticeContext } from "../../controls/chart-notice-context";
import { tellAccountClock } from "../../state/accounts/account-clock";
import { installHost, later, serverOf } from "../../state/test-host";
import { t } from "../../texts";
import { watchPlace } from "../../ui";
import { LiqBubbles } from "../bubbles/LiqBubbles";
import { BitcoinCycle } from "../cycle/BitcoinCycle";
import { LargePositions } from "../positions/LargePositions";
import { PressureCandles } from "../pressure/PressureCandles";
import { Zones } from "../zones/Zones";
import { LiqBlasenStore } from "./liq-blasen-store";
import { ZonesStore } from "./zones-store";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  LiqBlasenStore.getState().setMinUsd("p", 0);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const BUBBLES = "/api/public/daten/liquidationen-blasen";
const CYCLE = "/api/public/daten/zyklus";
const POSITIONS = "/api/market/positionen";
const bubble = { t: 5000, p: 10, usd: 10, seite: "long" };

async function show(
  Overlay: ComponentType<ChartOverlayProps>,
  path: string,
  answer: () => unknown,
  symbol = "BTCUSD",
  account?: string,
) {
  const server = serverOf({ [path]: answer });
  installHost({ api: { fetch: server.fetch } });
  const chart = {
    panelId: "p",
    symbol,
    timeframe: "M1",
    chartKind: "candles",
    brokerBinding: account && { connectionId: account },
    look: TEST_STYLE,
    seriesRef: { current: null },
    barsRef: { current: [{ time: 60 }] },
    barsTick: 1,
    chartVersion: 1,
  };
  await act(async () => {
    render(
      <ChartNoticeContext value={document.body}>
        <Overlay {...(chart as unknown as ChartOverlayProps)} />
      </ChartNoticeContext>,
    );
    await vi.advanceTimersByTimeAsync(0);
  });
  return server;
}

const notice = () => document.querySelector("[role=status]")?.textContent ?? null;
const refused = () => {
  throw 500;
};

test.each([
  ["bubbles", LiqBubbles, BUBBLES, () => ({ ok: true, daten: { blasen: [bubble, null, { t: 1 }] } }), null],
  ["no bubbles", LiqBubbles, BUBBLES, () => ({ ok: true, daten: { blasen: [] } }), "liqBlasen.empty"],
  [
    "bubbles that can't be read",
    LiqBubbles,
    BUBBLES,
    () => ({ ok: true, daten: { blasen: [5] } }),
    "liqBlasen.unavailable",
  ],
  ["no list of bubbles", LiqBubbles, BUBBLES, () => ({ ok: true, daten: {} }), "liqBlasen.unavailable"],
  ["a rejected request for bubbles", LiqBubbles, BUBBLES, refused, "liqBlasen.unavailable"],
  ["no answer yet", LiqBubbles, BUBBLES, () => later().promise, null],
  ["a cycle without lists", BitcoinCycle, CYCLE, () => ({ ok: true, daten: { kanal: 7, zyklen: "?" } }), null],
  ["no cycle", BitcoinCycle, CYCLE, () => "<html>", "zyklus.unavailable"],
  ["a rejected request for the cycle", BitcoinCycle, CYCLE, refused, "zyklus.unavailable"],
  ["positions without lists", LargePositions, POSITIONS, () => ({ ok: true, echt: [null] }), "positionen.leer"],
  ["an unknown coin", LargePositions, POSITIONS, () => ({ error: "COIN_NICHT_VERFUEGBAR" }), "positionen.nurCoins"],
  ["no positions", LargePositions, POSITIONS, () => null, "positionen.fehler"],
  ["a rejected request for positions", LargePositions, POSITIONS, refused, "positionen.fehler"],
])("%s: the chart shows the right notice", async (_, Overlay, path, answer, key) => {
  await show(Overlay, path, answer);
  expect(notice()).toBe(key && t(key, { coin: "BTC" }));
});

test("a failure is shown until a request succeeds, and the server is asked for the coin, not for the pair", async () => {
  let isBroken = true;
  const { asked } = await show(
    LiqBubbles,
    BUBBLES,
    () => (isBroken ? refused() : { ok: true, daten: { blasen: [bubble] } }),
    "XRPUSD",
  );
  expect(notice()).not.toBeNull();
  isBroken = false;
  await act(() => vi.advanceTimersByTimeAsync(60_000));
  expect(notice()).toBeNull();
  expect(asked).toHaveLength(2);
  expect(asked[0]).toContain("?symbol=XRP&");
});

test.each([
  ["as large as the minimum", 10, 5000, null],
  ["smaller than the minimum", 11, 5000, "liqBlasen.filtered"],
  ["from before the first candle", 11, 30, null],
])("a liquidation %s: the chart says whether the minimum hides it", async (_, minUsd, time, key) => {
  vi.setSystemTime(6_000_000);
  LiqBlasenStore.getState().setMinUsd("p", minUsd);
  await show(LiqBubbles, BUBBLES, () => ({ ok: true, daten: { blasen: [{ ...bubble, t: time }] } }));
  expect(notice()).toBe(key && t(key));
});

test("the cycle is shown only on Bitcoin charts", async () => {
  await show(BitcoinCycle, CYCLE, refused, "ETHUSD");
  expect(notice()).toBe(t("zyklus.nurBtc"));
});

test.each([
  ["bubbles", LiqBubbles, "liqBlasen.toggleLabel"],
  ["pressure candles", PressureCandles, "druckKerzen.toggleLabel"],
])("%s wait for the account's clock, and say so after some seconds", async (account, Overlay, name) => {
  vi.stubGlobal("fetch", () => later().promise);
  await show(Overlay, BUBBLES, () => ({ ok: true, daten: { blasen: [bubble] } }), "ETHUSD", account);
  expect(notice()).toBeNull();
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect(notice()).toBe(t("chart.clockUnknown", { overlay: t(name) }));
  act(() => tellAccountClock(account, 7200));
  expect(notice()).toBeNull();
});

test.each([
  ["doesn't trade the market", 400, "druckKerzen.keineDaten"],
  ["can't answer", 503, "druckKerzen.binanceStill"],
])("without pressure candles, the chart says that the exchange %s", async (_, status, key) => {
  vi.stubGlobal("fetch", async () => {
    await new Promise((answer) => setTimeout(answer, 100));
    return new Response("{}", { status });
  });
  await show(PressureCandles, BUBBLES, refused, `X${status}USD`);
  await act(() => vi.advanceTimersByTimeAsync(20_000));
  expect(notice()).toBe(t(key));
});

test("zones are calculated only while the chart is in view", async () => {
  vi.stubGlobal("fetch", () => later().promise);
  ZonesStore.getState().setSource("p", "liq");
  const event = { instId: "BTC-USDT-SWAP", side: "long", ts: Date.now(), price: 60_000, notionalUsdt: 1e6 };
  await show(Zones, "/api/market/history/liquidations", () => ({ ok: true, events: [event] }));
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect(notice()).toBe(t("zones.waiting"));
  const chart = document.body.appendChild(document.createElement("div"));
  let leave = () => {};
  act(() => {
    leave = watchPlace("p", chart);
  });
  expect(notice()).toBeNull();
  leave();
  chart.remove();
});
