import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { BrokerStore } from "../../state/accounts/broker-store";
import { installHost } from "../../state/test-host";
import type { Connection } from "../../state/types";
import { HistoryPanel } from "./HistoryPanel";

afterEach(cleanup);

test("a MetaTrader account that is connected after an exchange is shown at once, because exchanges have no history", async () => {
  const asked: string[] = [];
  const historyDeals = async ({ connection_id }: { connection_id: string }) => {
    asked.push(connection_id);
    return { ok: true as const, result: { deals: [] } };
  };
  installHost({ bridge: { historyDeals } });
  const account = (id: string, platform: string, local: boolean) =>
    ({ id, platform, local, broker: id, label: id, state: "connected" }) as Connection;
  const exchange = account("crypto-bitget", "crypto", false);
  BrokerStore.setState({ connections: [exchange] });
  render(<HistoryPanel />);
  await act(async () => BrokerStore.setState({ connections: [exchange, account("mt5-1", "mt5", true)] }));
  expect(asked.at(-1)).toBe("mt5-1");
});

test("a loss of millions of yen isn't cut off at the edge of the narrowest panel", async () => {
  const width = 320;
  vi.spyOn(HTMLElement.prototype, "clientWidth", "get").mockReturnValue(width);
  const loss = { ticket: "1", time: Date.now() / 1000, symbol: "XAUUSD", type: 1, entry: 1, volume: 50, price: 2590 };
  const historyDeals = async () => ({ ok: true as const, result: { deals: [{ ...loss, profit: -15_334_110 }] } });
  installHost({ bridge: { historyDeals } });
  const yen = {
    id: "yen",
    platform: "mt5",
    local: true,
    broker: "Yen",
    label: "Yen",
    state: "connected",
  } as Connection;
  BrokerStore.setState({ connections: [yen] });
  render(<HistoryPanel />);
  const grid = await screen.findByRole("grid");
  const columns = grid.parentElement?.style.getPropertyValue("--columns") ?? "";
  const needed = [...columns.matchAll(/([\d.]+)rem/g)].reduce((sum, [, rem]) => sum + 13 * Number(rem), 0);
  expect(grid.textContent).toContain("−15'334'110.00");
  expect(needed).toBeLessThanOrEqual(width);
});
