import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { placeholderSymbol } from "../../state/accounts/broker-reads-symbols";
import { BrokerStore } from "../../state/accounts/broker-store";
import { onEvent } from "../../state/window-events";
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

afterEach(() => {
  cleanup();
  BrokerStore.getState().resetBrokerAuswahl();
});

const crypto = { hasRealCandles: true, cryptoBound: true } as const;

test.each<[string, ChartPanelModel, string[], string[]]>([
  ["no connection", chartOf({ hasBroker: false }), ["chart.noBrokerTag"], []],
  [
    "a symbol that no account lists",
    chartOf({ lacksSource: true }, { marketFallbackBlocked: true }),
    ["chart.noMatchingSourceTag"],
    ["chart.refSourceTitle"],
  ],
  [
    "accounts on their way",
    chartOf({}, { marketFallbackBlocked: true }),
    ["chart.waitingForSource"],
    ["chart.noMatchingSourceTag"],
  ],
  ["candles on their way", chartOf({}), ["chart.waitingForSource"], ["chart.liveData"]],
  ["a live exchange", chartOf(crypto, { brokerBinding: bitget }), ["chart.liveData"], ["chart.waitingForSource"]],
  [
    "frozen prices",
    chartOf({ ...crypto, streamStatus: "stale" }, { brokerBinding: bitget }),
    ["chart.streamStale"],
    ["chart.liveData"],
  ],
  [
    "a closed stream",
    chartOf({ ...crypto, streamStatus: "dead" }, { brokerBinding: bitget }),
    ["chart.streamDead"],
    ["chart.liveData"],
  ],
])("says where the prices stand: %s", (_, chart, shown, hidden) => {
  render(<ChartHeader chart={chart} />);
  for (const key of shown) expect(screen.getByText(t(key))).toBeTruthy();
  for (const key of hidden) expect(screen.queryByText(t(key))).toBeNull();
});

test("offers the account's own name for a symbol that it lists otherwise", () => {
  BrokerStore.getState().setSymbols(["EURUSD", "XAUUSD.m"].map(placeholderSymbol));
  const setSymbol = vi.fn();
  render(<ChartHeader chart={chartOf({ setSymbol })} />);
  fireEvent.click(screen.getByText(t("chart.accountSymbolHint", { sym: "XAUUSD.m" })));
  expect(setSymbol).toHaveBeenCalledWith("XAUUSD.m");
});

test("leads from an empty chart to the connections", () => {
  const open = vi.fn();
  const end = onEvent("brantel:open-connect", open);
  render(<SourceNotice chart={chartOf({ hasBroker: false })} />);
  fireEvent.click(screen.getByRole("button", { name: t("chart.noBrokerButton") }));
  end();
  expect(open).toHaveBeenCalledTimes(1);
});
