import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeCallResult } from "../../../../src/page-api/types";
import { installHost, later } from "../../test-host";
import type { Connection } from "../../types";
import { BrokerStore } from "../broker-store";
import { placeholderSymbol } from "./read-symbols";
import { cancelAllSymbolLoads, keepSymbolsFresh, loadSymbols, SymbolListsStore } from "./symbol-lists";

const account: Connection = {
  id: "a",
  platform: "mt5",
  label: "A",
  broker: "A",
  state: "connected",
  enabled: true,
  local: true,
};
const listed = (names: string[], truncated = false): BridgeCallResult => ({
  ok: true,
  result: { symbols: names.map(placeholderSymbol), truncated },
});
const symbols = vi.fn<() => Promise<BridgeCallResult>>();
const be = (state: string) => BrokerStore.getState().setConnections([{ ...account, state }]);
const names = async () => (await loadSymbols("a")).symbols.map(({ name }) => name).join();

beforeEach(() => {
  vi.useFakeTimers();
  symbols.mockReset().mockResolvedValue(listed(["XAUUSD"]));
  installHost({ bridge: { symbols } });
  be("connected");
});
afterEach(() => {
  BrokerStore.getState().resetBrokerAuswahl();
  vi.useRealTimers();
});

test("all callers share one request, and the list is loaded again after the account was disconnected", async () => {
  expect(await Promise.all([names(), names()])).toEqual(["XAUUSD", "XAUUSD"]);
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  expect(await names()).toBe("XAUUSD");
  expect(symbols).toHaveBeenCalledTimes(1);
  be("reconnecting");
  be("connected");
  symbols.mockResolvedValue(listed(["XAUUSD.m"]));
  expect(await names()).toBe("XAUUSD.m");
});

test("symbols are loaded again every hour, and stay as they are if that fails", async () => {
  const stop = keepSymbolsFresh();
  const tickValue = async () => (await loadSymbols("a")).symbols[0]?.trade_tick_value;
  await names();
  const record = { ...placeholderSymbol("XAUUSD"), trade_tick_value: 0.92 };
  symbols.mockResolvedValue({ ok: true, result: { symbols: [record] } });
  await vi.advanceTimersByTimeAsync(61 * 60_000);
  expect(await tickValue()).toBe(0.92);
  symbols.mockRejectedValue(new Error("gone"));
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  expect(await tickValue()).toBe(0.92);
  stop();
});

test("an answer from before a disconnection isn't used as the new list", async () => {
  const slow = later<BridgeCallResult>();
  symbols.mockReturnValueOnce(slow.promise);
  const old = loadSymbols("a");
  be("reconnecting");
  expect(await old).toMatchObject({ error: "veraltet" });
  be("connected");
  const now = names();
  slow.settle(listed(["OLD"]));
  expect(await now).toBe("XAUUSD");
  expect(await names()).toBe("XAUUSD");
});

test("an incomplete list is used immediately, and requested until it is complete, without publishing an unchanged list", async () => {
  symbols.mockResolvedValue(listed(["EURUSD"], true));
  expect(await names()).toBe("EURUSD");
  const { lists } = SymbolListsStore.getState();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(symbols.mock.calls.length).toBeGreaterThan(2);
  expect(SymbolListsStore.getState().lists).toBe(lists);
  symbols.mockClear().mockResolvedValue(listed(["EURUSD", "XAUUSD"]));
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  expect(await names()).toBe("EURUSD,XAUUSD");
  expect(symbols).toHaveBeenCalledTimes(1);
});

test("after a change of users, no symbol list is left and none is requested", async () => {
  symbols.mockResolvedValue(listed(["EURUSD"], true));
  await names();
  cancelAllSymbolLoads();
  expect(SymbolListsStore.getState().lists.size).toBe(0);
  symbols.mockClear();
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  expect(symbols).not.toHaveBeenCalled();
});
