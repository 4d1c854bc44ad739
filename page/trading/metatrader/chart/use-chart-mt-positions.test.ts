import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiFetchRequest, BridgeCallResult, MtTradeCommand } from "../../../../src/page-api/types";
import { setBridgeDataEnabled } from "../../../state/accounts/bridge-data";
import { BrokerStore } from "../../../state/accounts/broker-store";
import { placeholderSymbol } from "../../../state/accounts/symbols/read-symbols";
import { installHost, later } from "../../../state/test-host";
import { t } from "../../../texts";
import { toast, watchPlace } from "../../../ui";
import { CommandsStore } from "../../commands/running-commands";
import { estimateStopOutPrice } from "../maths/stop-out-price";
import { OpenCommandsStore } from "../sending/open-commands";
import type { ChartMtPosition, PositionLevel } from "./chart-mt-position";
import { useChartMtPositions } from "./use-chart-mt-positions";

const commands: MtTradeCommand[] = [];
let answer: () => BridgeCallResult | Promise<BridgeCallResult>;
let relayStatus: number;
let isServerUp: boolean;
let price: number | undefined;

beforeEach(() => {
  vi.useFakeTimers();
  commands.length = 0;
  relayStatus = 200;
  isServerUp = true;
  price = undefined;
  answer = () => ({ ok: true, result: { success: true, message: "" } });
  const gold = { symbol: "XAUUSD", type: "buy", volume: 1, openPrice: 2000, sl: 1990, profit: 100, slProfit: -1000 };
  const data = () => ({
    connections: [
      {
        connectionId: "near",
        currency: "USD",
        positions: [
          { ...gold, ticket: "1", currentPrice: price },
          { ...gold, symbol: "xauusd" },
        ],
      },
      { connectionId: "far", positions: [{ ...gold, ticket: "2", sl: 0 }, gold] },
    ],
  });
  installHost({
    api: {
      fetch: async ({ method }: ApiFetchRequest) => {
        if (!isServerUp) return { status: 0, ok: false };
        if (method === "GET") return { status: 200, ok: true, data: data() };
        return { status: relayStatus, ok: relayStatus === 200, data: {} };
      },
    },
    bridge: {
      // The rules of the position's own account differ from those of the active account.
      symbols: async () => {
        const symbol = { ...placeholderSymbol("XAUUSD"), digits: 2, point: 0.01, stops_level: 100 };
        return { ok: true, result: { symbols: [symbol] } };
      },
      trade: async (command) => {
        commands.push(command);
        return answer();
      },
    },
  });
  setBridgeDataEnabled(true);
  const connection = { platform: "mt5", label: "", broker: "", state: "connected", enabled: true };
  BrokerStore.getState().setConnections([
    { ...connection, id: "near", local: true },
    { ...connection, id: "far", local: false },
  ]);
  BrokerStore.getState().setActiveBrokerAuto({ ...connection, id: "far", local: false });
  BrokerStore.getState().setSymbols([{ ...placeholderSymbol("XAUUSD"), digits: 1, point: 0.1, stops_level: 5000 }]);
});
afterEach(() => {
  cleanup();
  CommandsStore.setState(CommandsStore.getInitialState());
  OpenCommandsStore.setState({ commands: {} });
  for (const { id } of toast.list()) toast.dismiss(id);
  setBridgeDataEnabled(false);
  BrokerStore.getState().resetBrokerAuswahl();
  vi.useRealTimers();
});

const settle = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));

async function chart(lastClose?: number) {
  const bars = lastClose === undefined ? [] : [{ close: lastClose }];
  const barsRef = { current: bars };
  const { result } = renderHook(() => useChartMtPositions({ panelId: "chart", symbol: "XAUUSD", barsRef, t }));
  watchPlace("chart", document.body);
  await settle();
  const first = () => result.current.posList[0] as ChartMtPosition;
  return {
    result,
    first,
    drop: async (level: PositionLevel, price: number, position = first()) => {
      act(() => result.current.handlePositionDrag(position, level, price));
      await act(() => result.current.handlePositionDragEnd(position, level, price));
      return result.current.posModFeedback;
    },
  };
}

test("lists the symbol's positions in all accounts, and never changes a position without a ticket", async () => {
  const { result, drop } = await chart(2010);
  expect(
    result.current.posList.map(({ connectionId, ticket, sl, currency }) => [connectionId, ticket, sl, currency]),
  ).toEqual([
    ["near", "1", 1990, "USD"],
    ["far", "2", null, null],
    ["far", "2", 1990, null],
  ]);
  const nameless = result.current.posList[2] as ChartMtPosition;
  expect(nameless.brokerTicket).toBeNull();
  await drop("sl", 1995, nameless);
  await act(() => result.current.handlePositionClose(nameless));
  expect(commands).toEqual([]);
  expect(result.current.posListShown).toBe(result.current.posList);
});

test("a position's profit disappears when its account sends no more data, but its stop and target stay", async () => {
  const { first } = await chart(2010);
  expect(first().profit).toBe(100);
  isServerUp = false;
  await settle(15_000);
  expect(first()).toMatchObject({ profit: null, sl: 1990, slProfit: -1000 });
});

test("a dropped stop or target must fit the current price and the rules of the position's own account", async () => {
  const { drop, first } = await chart(2010);
  expect(await drop("sl", 2015)).toEqual({ ok: false, text: t("chart.posModSlSideBuy") });
  expect(await drop("tp", 2005)).toEqual({ ok: false, text: t("chart.posModTpSideBuy") });
  expect(await drop("sl", 2009.5)).toEqual({ ok: false, text: t("chart.posModTooClose") });
  expect(commands).toEqual([]);
  expect(await drop("sl", 2005.12345)).toEqual({ ok: true, text: "SL verschoben auf 2005.12" });
  expect(commands).toMatchObject([{ connection_id: "near", action: "modify", ticket: "1", sl: 2005.12 }]);
  expect(first()).toMatchObject({ sl: 2005.12, slProfit: null });
});

test("a stop is checked with the position's own price, even on the chart of another account", async () => {
  price = 2030;
  const { drop } = await chart(2010);
  expect(await drop("sl", 2035)).toEqual({ ok: false, text: t("chart.posModSlSideBuy") });
  expect(await drop("sl", 2020)).toEqual({ ok: true, text: "SL verschoben auf 2020.00" });
  expect(commands).toMatchObject([{ connection_id: "near", sl: 2020 }]);
});

test("a second drop during a running change sends nothing, and a failed change moves the line back", async () => {
  const slow = later<BridgeCallResult>();
  answer = () => slow.promise;
  const { result, first } = await chart();
  act(() => result.current.handlePositionDrag(first(), "sl", 1995));
  const running = result.current.handlePositionDragEnd(first(), "sl", 1995);
  await settle();
  expect(result.current.posListShown[0]?.sl).toBe(1995);
  await act(() => result.current.handlePositionDragEnd(first(), "sl", 1996));
  slow.settle({ ok: true, result: { success: false, error: "retcode_10016" } });
  await act(() => running);
  expect(result.current.posModFeedback?.text).toBe("SL 1995 · Buy 1.00 XAUUSD · near: Ungültige SL/TP-Werte");
  expect(commands).toHaveLength(1);
  expect(result.current.posListShown[0]?.sl).toBe(1990);
  await settle(12_000);
  expect(result.current.posModFeedback).toBeNull();
});

test("a dropped stop stays at its new price while the target is dragged", async () => {
  const slow = later<BridgeCallResult>();
  answer = () => slow.promise;
  const { result, first } = await chart();
  const shown = () => [result.current.posListShown[0]?.sl, result.current.posListShown[0]?.tp];
  // The user cancels this drag.
  act(() => result.current.handlePositionDrag(first(), "tp", 2050));
  act(() => result.current.handlePositionDrag(first(), "sl", 1995));
  expect(shown()).toEqual([1995, null]);
  const running = result.current.handlePositionDragEnd(first(), "sl", 1995);
  await settle();
  act(() => result.current.handlePositionDrag(first(), "tp", 2040));
  expect(shown()).toEqual([1995, 2040]);
  await act(() => result.current.handlePositionDragEnd(first(), "tp", 2040));
  expect(shown()).toEqual([1995, null]);
  slow.settle({ ok: true, result: { success: true, message: "" } });
  await act(() => running);
  expect(shown()).toEqual([1995, null]);
  expect(commands).toHaveLength(1);
});

test("a close whose outcome is unknown leaves the position on the chart", async () => {
  const { result } = await chart(2010);
  relayStatus = 504;
  const far = result.current.posList[1] as ChartMtPosition;
  await act(() => result.current.handlePositionClose(far));
  expect(result.current.posModFeedback?.text).toContain("evtl. bereits geschlossen");
  expect(result.current.posList).toHaveLength(3);
});

test("a closed position doesn't reappear with old data when the server can't be reached", async () => {
  const { result, first } = await chart(2010);
  isServerUp = false;
  await act(() => result.current.handlePositionClose(first()));
  await settle(30_000);
  expect(result.current.posList.map(({ connectionId }) => connectionId)).toEqual(["far", "far"]);
});

test("estimates the price at which the broker would close the position", () => {
  const inputs = { side: "buy", entry: 2000, current: 2010, profit: 100, equity: 1000, margin: 400 };
  expect(estimateStopOutPrice(inputs)).toBe(1930);
  const unusable = [
    { equity: 150 },
    { current: 2000.2 },
    { side: "sell" },
    { profit: null },
    { margin: 0 },
    // With so much equity, no price can lead to a forced close.
    { equity: 1_000_000 },
  ];
  for (const change of unusable) expect(estimateStopOutPrice({ ...inputs, ...change })).toBeNull();
});
