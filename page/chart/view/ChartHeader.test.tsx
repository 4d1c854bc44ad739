import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ChartNoticeContext } from "../../controls/chart-notice-context";
import { resolveChartSource } from "../../feeds/chart-data/chart-source";
import { ServerAccountsStore } from "../../state/accounts/accounts-known";
import { BrokerStore } from "../../state/accounts/broker-store";
import { setCryptoCatalogue } from "../../state/accounts/symbols/crypto-catalogue";
import { placeholderSymbol } from "../../state/accounts/symbols/read-symbols";
import { installHost } from "../../state/test-host";
import { TradeSourceStore } from "../../state/trade-route/trade-source-store";
import type { Connection } from "../../state/types";
import { onEvent } from "../../state/window-events";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { t } from "../../texts";
import type { ChartPanelModel } from "../contract";
import { ChartHeader } from "./ChartHeader";
import { SourceNotice } from "./SourceNotice";

const market = { kind: "market", connectionId: null, broker: null, platform: null } as const;
const bitget = { connectionId: "crypto-bitget", broker: "Bitget", platform: "crypto" };

function chartOf(fields: Partial<ChartPanelModel>, source: Partial<ChartPanelModel["source"]> = {}): ChartPanelModel {
  return {
    overlay: { panelId: "chart-main", symbol: "XAUUSD", timeframe: "H1", chartKind: "candles", dataSource: null },
    market: { supported: false },
    hasBroker: true,
    streamStatus: "live",
    source: { chartSource: market, viewSymbol: "XAUUSD", brokerBinding: null, viewConnectionId: null, ...source },
    ...fields,
  } as ChartPanelModel;
}

beforeEach(() => ServerAccountsStore.setState({ known: "known" }));
afterEach(() => {
  cleanup();
  BrokerStore.getState().resetBrokerAuswahl();
});

const crypto = {
  hasRealCandles: true,
  cryptoBound: true,
  market: { supported: true, resolution: { status: "ready", marketType: "spot", origin: "default" } },
  overlay: { panelId: "chart-main", symbol: "BTCUSD", timeframe: "H1", crypto: { exchangeName: "Bitget" } },
} as unknown as Partial<ChartPanelModel>;

test.each<[string, ChartPanelModel, string[], string[]]>([
  ["no account is connected yet", chartOf({ hasBroker: false }), [], ["chart.noBrokerTag"]],
  [
    "no account has the symbol",
    chartOf({ lacksSource: true }, { marketFallbackBlocked: true }),
    ["chart.noMatchingSourceTag"],
    ["chart.refSourceTitle"],
  ],
  [
    "accounts are still connecting",
    chartOf({}, { marketFallbackBlocked: true }),
    ["chart.waitingForSource"],
    ["chart.noMatchingSourceTag"],
  ],
  ["candles are still loading", chartOf({}), ["chart.waitingForSource"], ["chart.liveData"]],
  ["live prices arrive", chartOf(crypto, { brokerBinding: bitget }), ["chart.liveData"], ["chart.waitingForSource"]],
  [
    "there are candles, but no live price yet",
    chartOf({ ...crypto, streamStatus: "opening" }, { brokerBinding: bitget }),
    ["chart.waitingForSource"],
    ["chart.liveData"],
  ],
  [
    "no new price for some time",
    chartOf({ ...crypto, streamStatus: "stale" }, { brokerBinding: bitget }),
    ["chart.streamStale"],
    ["chart.liveData"],
  ],
  [
    "the connection was closed",
    chartOf({ ...crypto, streamStatus: "dead" }, { brokerBinding: bitget }),
    ["chart.streamDead"],
    ["chart.liveData"],
  ],
])("the header shows the state of the prices: %s", (_, chart, shown, hidden) => {
  render(<ChartHeader chart={chart} />);
  for (const key of shown) expect(screen.getByText(t(key))).toBeTruthy();
  for (const key of hidden) expect(screen.queryByText(t(key))).toBeNull();
});

test("missing candles are reported on the chart, because another row in the header would move everything below", () => {
  const notices = document.createElement("div");
  const headerWith = (recoveryHint: ChartPanelModel["recoveryHint"]) => {
    const chart = chartOf({ ...crypto, recoveryHint }, { brokerBinding: bitget });
    const { container } = render(<ChartHeader chart={chart} />);
    render(<SourceNotice chart={chart} />, { wrapper: (props) => <ChartNoticeContext value={notices} {...props} /> });
    return container.querySelectorAll("header *").length;
  };
  expect(headerWith("retrying")).toBe(headerWith(null));
  expect(notices.textContent).toBe(t("bitgetRecovery.retrying"));
});

test("the header offers to switch to the account's name for the symbol", () => {
  const account = { id: "mt5-1", broker: "Nordwind", platform: "mt5", state: "connected" } as Connection;
  const list = {
    ...account,
    connectionId: account.id,
    symbols: [placeholderSymbol("EURUSD"), placeholderSymbol("XAUUSD.m")],
    complete: true,
  };
  const source = resolveChartSource({
    symbol: "XAUUSD",
    connections: [account],
    activeBroker: account,
    symbolNameSet: new Set(["EURUSD", "XAUUSD.M"]),
    binding: null,
    symbolsByConnection: {},
    lists: [list],
    overrideId: null,
    tradeHere: false,
  });
  const setSymbol = vi.fn();
  render(<ChartHeader chart={chartOf({ setSymbol }, source)} />);
  fireEvent.click(screen.getByText(t("chart.accountSymbolHint", { sym: "XAUUSD.m" })));
  expect(setSymbol).toHaveBeenCalledWith("XAUUSD.m");
});

test.each([
  ["chart-main", "First"],
  ["chart-2", "Second"],
])("in %s, Enter chooses a symbol of the account that its link group trades with", async (panelId, expected) => {
  const accounts = ["First", "Second"].map((id) => ({ id, platform: "mt5", label: id, state: "connected" }));
  installHost({
    bridge: {
      getStatus: async () => ({ connections: accounts }) as never,
      symbols: async () => ({ ok: true, result: { symbols: [placeholderSymbol("DAX40")], truncated: false } }),
    },
  });
  BrokerStore.getState().setActiveBroker(accounts[0] as Connection);
  const setSymbol = vi.fn();
  const { overlay } = chartOf({});
  render(
    <ChartHeader chart={chartOf({ setSymbol, overlay: { ...overlay, panelId } }, { viewConnectionId: "Second" })} />,
  );
  fireEvent.click(screen.getByRole("button", { name: "XAUUSD" }));
  await waitFor(() => expect(screen.getAllByText("DAX40")).toHaveLength(2));
  const search = screen.getByRole("textbox");
  fireEvent.change(search, { target: { value: "dax40" } });
  fireEvent.keyDown(search, { key: "Enter" });
  expect(setSymbol).toHaveBeenCalledWith("DAX40", expect.objectContaining({ connectionId: expected }));
});

test.each([
  ["an exchange without candles", { ...crypto, market: { supported: false } }],
  ["a coin without candles", { ...crypto, overlay: { ...crypto.overlay, symbol: "DOGEUSD" } }],
  ["weekly candles of a remote account", { isElsewhere: true, overlay: { ...chartOf({}).overlay, timeframe: "W1" } }],
])("the header says that there is no chart, and a notice offers the automatic source: %s", (_, fields) => {
  TradeSourceStore.getState().setViewSourceOverride("chart-main", "crypto-okx");
  const chart = chartOf({ ...fields, hasRealCandles: false } as Partial<ChartPanelModel>, { hasOverride: true });
  render(<ChartHeader chart={chart} />);
  expect(screen.getByText(t("chart.noChartTag"))).toBeTruthy();
  render(<SourceNotice chart={chart} />);
  fireEvent.click(screen.getByRole("button", { name: t("chartSource.auto") }));
  expect(TradeSourceStore.getState().viewSourceOverride).toEqual({});
});

test.each([
  ["BTCUSD", ["Bitget"]],
  ["DOGEUSD", []],
])("if an exchange has no chart of %s, only sources with candles are offered", (symbol, sources) => {
  setCryptoCatalogue([`${symbol}T`], [], "bitget");
  const account = { id: "crypto-bitget", label: "Bitget", broker: "Bitget", platform: "crypto", state: "connected" };
  BrokerStore.getState().setConnections([{ ...account, enabled: true, local: true } as Connection]);
  const onOkx = { ...crypto, market: { supported: false }, overlay: { ...crypto.overlay, symbol } };
  render(<SourceNotice chart={chartOf(onOkx as Partial<ChartPanelModel>)} />);
  const names = screen.queryAllByRole("button").map(({ textContent }) => textContent);
  expect(names).toEqual(sources.map((name) => t("chart.showPricesOf", { account: name })));
});

test("a panel with its own timeframe has a button to follow its link group again", () => {
  const followGroup = () => screen.queryByRole("button", { name: t("chart.followGroup") });
  const { setPanelTimeframe } = SymbolGroupStore.getState();
  const chart = chartOf({});
  render(<ChartHeader chart={{ ...chart, overlay: { ...chart.overlay, group: "blue" } }} />);
  expect(followGroup()).toBeNull();
  act(() => setPanelTimeframe("chart-main", "M5"));
  fireEvent.click(followGroup() as HTMLElement);
  expect(SymbolGroupStore.getState().panelTimeframes).toEqual({});
  expect(followGroup()).toBeNull();
});

test("an empty chart offers to connect an account, but only after a while without any account", () => {
  vi.useFakeTimers();
  const open = vi.fn();
  const end = onEvent("brantel:open-connect", open);
  render(<SourceNotice chart={chartOf({ hasBroker: false })} />);
  expect(screen.queryByRole("button")).toBeNull();
  act(() => vi.advanceTimersByTime(2000));
  fireEvent.click(screen.getByRole("button", { name: t("chart.noBrokerButton") }));
  end();
  vi.useRealTimers();
  expect(open).toHaveBeenCalledTimes(1);
});

test("the button for questions about the chart opens the coach", () => {
  const open = vi.fn();
  const end = onEvent("brantel:open-panel", open);
  render(<ChartHeader chart={chartOf({})} />);
  fireEvent.click(screen.getByRole("button", { name: t("explain.askAi") }));
  end();
  expect(open).toHaveBeenCalledWith({ id: "coach" });
});
