import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeCallResult, BridgeLifecycleState } from "../../../src/page-api/types";
import { BrokerSymbolListsStore } from "../../feeds/chart-data/broker-symbol-lists-store";
import { ServerAccountsStore } from "../../state/accounts/accounts-known";
import { BrokerStore } from "../../state/accounts/broker-store";
import { placeholderSymbol } from "../../state/accounts/symbols/read-symbols";
import { installHost, later, pushChannel } from "../../state/test-host";
import type { Connection } from "../../state/types";
import { usePanelSource } from "./use-panel-source";

const connection = (id: string, platform: string): Connection => {
  return { id, platform, label: id, broker: id, state: "connected", enabled: true, local: true };
};
const exchange = connection("crypto-bitget", "crypto");
const account = connection("c", "mt5");

beforeEach(() => ServerAccountsStore.setState({ known: "known" }));
afterEach(() => {
  cleanup();
  BrokerStore.getState().resetBrokerAuswahl();
  BrokerSymbolListsStore.getState().load([]);
  vi.useRealTimers();
});

test("a symbol counts as missing only after all accounts and their lists of symbols are known", async () => {
  vi.useFakeTimers();
  const states = pushChannel<BridgeLifecycleState>();
  const list = later<BridgeCallResult>();
  const getState = async () => ({ state: "starting" as const });
  installHost({ bridge: { getState, onState: states.on, symbols: () => list.promise } });
  BrokerStore.getState().setConnections([exchange]);
  const { result } = renderHook(() => usePanelSource("p", "XAUUSD"));
  const lacksSourceAfter = async (ms: number, change = () => {}) => {
    await act(async () => {
      change();
      await vi.advanceTimersByTimeAsync(ms);
    });
    expect(result.current.source.marketFallbackBlocked).toBe(true);
    return result.current.lacksSource;
  };

  expect(await lacksSourceAfter(10_000)).toBe(false);
  expect(await lacksSourceAfter(500, () => states.send("running"))).toBe(false);
  expect(await lacksSourceAfter(10_000, () => BrokerStore.getState().setConnections([exchange, account]))).toBe(false);
  const symbols = [placeholderSymbol("EURUSD")];
  expect(await lacksSourceAfter(10_000, () => list.settle({ ok: true, result: { symbols } }))).toBe(true);
});

test("a chart keeps its account while the account reconnects, but can't send orders to it", async () => {
  vi.useFakeTimers();
  const symbols = [placeholderSymbol("XAUUSD")];
  installHost({ bridge: { symbols: async () => ({ ok: true, result: { symbols } }) } });
  const other = connection("other", "mt5");
  BrokerStore.setState({ symbolsByConnection: { c: new Set(["XAUUSD"]) } });
  const { result } = renderHook(() => usePanelSource("p", "XAUUSD"));
  const shownAfter = async (ms: number, ...connections: Connection[]) => {
    await act(async () => {
      BrokerStore.getState().setConnections(connections);
      await vi.advanceTimersByTimeAsync(ms);
    });
    const { source, brokerConnId, hasBroker } = result.current;
    const { isReconnecting, viewSourceTradeable } = source;
    return { brokerConnId, isReconnecting, hasBroker, viewSourceTradeable };
  };
  const away = { ...account, state: "reconnecting" };

  const whole = { brokerConnId: "c", isReconnecting: false, hasBroker: true, viewSourceTradeable: true };
  const held = { ...whole, isReconnecting: true, viewSourceTradeable: false };
  expect(await shownAfter(100, account, other)).toEqual(whole);
  expect(await shownAfter(20_000, away, other)).toEqual(held);
  expect(await shownAfter(100, account, other)).toEqual(whole);
  expect(await shownAfter(29_000, away, other)).toEqual(held);
  expect(await shownAfter(2000, away, other)).toMatchObject({ brokerConnId: "other", isReconnecting: false });

  // Now no other account has the symbol, so the chart waits longer for this account.
  expect(await shownAfter(100, account)).toEqual(whole);
  expect(await shownAfter(600_000, away)).toEqual(held);
  expect(await shownAfter(100)).toMatchObject({ brokerConnId: null, hasBroker: false });
});
