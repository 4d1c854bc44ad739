import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { BridgeCallResult, BridgeLifecycleState } from "../../../src/page-api/types";
import { BrokerSymbolListsStore } from "../../feeds/chart-data/broker-symbol-lists-store";
import { placeholderSymbol } from "../../state/accounts/broker-reads-symbols";
import { BrokerStore } from "../../state/accounts/broker-store";
import { installHost, later, pushChannel } from "../../state/test-host";
import type { Connection } from "../../state/types";
import { usePanelSource } from "./use-panel-source";

const connection = (id: string, platform: string): Connection => {
  return { id, platform, label: id, broker: id, state: "connected", enabled: true, local: true };
};
const exchange = connection("crypto-bitget", "crypto");
const account = connection("c", "mt5");

afterEach(() => {
  cleanup();
  BrokerStore.getState().resetBrokerAuswahl();
  BrokerSymbolListsStore.getState().load([]);
  vi.useRealTimers();
});

test("a symbol is missing only once the bridge has brought its accounts, and these their lists", async () => {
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
