import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BrokerSymbolListsStore } from "../../feeds/chart-data/broker-symbol-lists-store";
import { useChartMarket } from "../../feeds/chart-data/use-chart-market";
import { useChartSource } from "../../feeds/chart-data/use-chart-source";
import { BrokerStore } from "../../state/accounts/broker-store";
import { AuthStore } from "../../state/server/auth-store";
import { useOpenTicket } from "../../state/trade-route/open-tickets";
import { TradeSourceStore } from "../../state/trade-route/trade-source-store";
import type { Connection } from "../../state/types";
import { notePanelUsed } from "../../state/workspace/used-panels";
import { ChartMarketSelect } from "./ChartMarketSelect";
import { ChartViewSourceSelect } from "./ChartViewSourceSelect";

const account = (id: string): Connection => ({
  id,
  platform: "mt5",
  label: id,
  broker: `${id} Ltd`,
  state: "connected",
  enabled: true,
  local: true,
});

beforeEach(() => {
  const listed: Record<string, string[]> = { Alpha: ["XAUUSD", "EURUSD"], Beta: ["XAUUSD"] };
  vi.stubGlobal("terminal", {
    bridge: {
      symbols: async ({ connection_id }: { connection_id: string }) => ({
        ok: true,
        result: { symbols: listed[connection_id]?.map((name) => ({ name })) },
      }),
    },
  });
  const broker = BrokerStore.getState();
  broker.setConnections([account("Alpha"), account("Beta")]);
  for (const [id, names] of Object.entries(listed)) broker.setConnectionSymbols(id, names);
});
afterEach(() => {
  cleanup();
  BrokerStore.getState().resetBrokerAuswahl();
  BrokerSymbolListsStore.getState().load([]);
});

function SourceHeader({ symbol }: { symbol: string }) {
  const source = useChartSource("chart-2", symbol);
  return (
    <>
      <ChartViewSourceSelect panelId="chart-2" symbol={symbol} {...source} />
      <output>{source.tradeTarget?.connectionId ?? "none"}</output>
    </>
  );
}

test("a chart's orders go to the account that the user chose, until the chart shows a symbol that it lacks", async () => {
  const { rerender } = render(<SourceHeader symbol="XAUUSD" />);
  const select = await vi.waitFor(() => screen.getByRole("combobox"));
  fireEvent.change(select, { target: { value: "2" } });
  fireEvent.click(screen.getByRole("checkbox"));
  expect(screen.getByRole("status").textContent).toBe("Beta");
  rerender(<SourceHeader symbol="EURUSD" />);
  expect(screen.getByRole("status").textContent).toBe("none");
  expect(TradeSourceStore.getState()).toMatchObject({ viewSourceOverride: {}, tradeHere: { "chart-2": false } });
});

function MarketHeader({ connectionId }: { connectionId: string }) {
  const { override, resolution, setOverride } = useChartMarket("chart-2", connectionId, true);
  return <ChartMarketSelect override={override} resolution={resolution} onChange={setOverride} />;
}

function Ticket({ panelId, market }: { panelId: string; market: "spot" | "futures" }) {
  useOpenTicket({ panelId, symbol: "BTCUSD", account: "crypto-bitget", market });
  return null;
}

test("a Bitget chart shows the market of the order ticket until the user chooses one for this connection", () => {
  AuthStore.setState({ authenticated: true, userId: "u" });
  const { rerender } = render(<MarketHeader connectionId="crypto-bitget" />);
  const status = () => screen.getByRole("status").textContent;
  expect(status()).toBe("USDT Futures · LAST · Standard");
  const first = render(<Ticket panelId="trade" market="spot" />);
  expect(status()).toBe("Spot · LAST");
  // Neither a second ticket nor switching between the tickets changes the chart's market.
  render(<Ticket panelId="trade-2" market="futures" />);
  for (const panelId of ["trade", "trade-2"]) {
    act(() => notePanelUsed(panelId));
    expect(status()).toBe("Spot · LAST");
  }
  first.rerender(<Ticket panelId="trade" market="futures" />);
  expect(status()).toBe("USDT Futures · LAST");
  first.rerender(<Ticket panelId="trade" market="spot" />);
  expect(status()).toBe("USDT Futures · LAST");
  fireEvent.change(screen.getByRole("combobox"), { target: { value: "1" } });
  expect(status()).toBe("Spot · LAST");
  rerender(<MarketHeader connectionId="crypto-bitget-demo" />);
  expect(status()).toBe("USDT Futures · LAST · Standard");
});
