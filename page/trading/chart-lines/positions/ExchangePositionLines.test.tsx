import { act, cleanup, render, renderHook, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { ChartOverlayProps } from "../../../chart/contract";
import { createExchangeRecord } from "../../../chart/exchange-record";
import { ChartPositionsFilterStore } from "../../../chart/positions-filter-store";
import { ChartNoticeContext } from "../../../controls/chart-notice-context";
import { clearCryptoCatalogue, setCryptoCatalogue } from "../../../state/accounts/symbols/crypto-catalogue";
import { AuthStore } from "../../../state/server/auth-store";
import { installHost, serverOf } from "../../../state/test-host";
import { forgetPanel } from "../../../state/trade-route/forget-panel";
import { useOpenTicket } from "../../../state/trade-route/open-tickets";
import { previewLines } from "../../crypto/liquidation/preview-line";
import { keepRule } from "../../crypto/pair/kept-rules";
import { ExchangePositionLines } from "./ExchangePositionLines";

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const chartOf = (connected: boolean) =>
  ({
    panelId: "c1",
    group: "blue",
    symbol: "BTCUSD",
    digits: 2,
    crypto: { connected, exchangeId: "bitget", exchangeName: "Bitget", pair: "BTCUSDT", tier: "verified" },
    exchangeRecord: createExchangeRecord("bitget", "BTCUSDT"),
    barsRef: { current: [] },
    hasCandles: true,
  }) as unknown as ChartOverlayProps;

test.each([true, false])(
  "a chart says that the positions are unknown if they can't be read (connected: %s)",
  async (connected) => {
    vi.useFakeTimers();
    AuthStore.setState({ authenticated: true });
    const refuse = () => {
      throw 500;
    };
    installHost({ api: serverOf({ "/api/crypto/trade/positions": refuse }) });
    const notices = document.body.appendChild(document.createElement("div"));
    render(
      <ChartNoticeContext value={notices}>
        <ExchangePositionLines {...chartOf(connected)} />
      </ChartNoticeContext>,
    );
    for (const ms of [1000, 6000]) await act(() => vi.advanceTimersByTimeAsync(ms));
    expect(screen.getByRole("status").textContent).toContain("nicht, dass keine Positionen offen sind");

    act(() => ChartPositionsFilterStore.getState().setSichtbarGruppe("blue", "crypto-bitget", false));
    expect(screen.queryByRole("status")).toBeNull();
    ChartPositionsFilterStore.getState().setSichtbarGruppe("blue", "crypto-bitget", true);
  },
);

test.each([
  ["can be added while neither the pair's rules nor its stops can be read", 502, 1],
  ["can't be added if the exchange doesn't offer stops", 409, 0],
])("a stop %s", async (_, status, buttons) => {
  vi.useFakeTimers();
  AuthStore.setState({ authenticated: true });
  const position = {
    symbol: "BTCUSDT",
    holdSide: "long",
    size: 1,
    available: 1,
    openPriceAvg: 90_000,
    markPrice: 90_000,
  };
  installHost({
    api: serverOf({
      "/api/crypto/trade/positions": () => ({ ok: true, futures: { positions: [position] } }),
      "/api/crypto/trade/position-tpsl": () => {
        throw status;
      },
    }),
  });
  keepRule("bitget", "BTCUSDT", "futures", {
    pricePrecision: 1,
    quantityPrecision: 4,
    minTradeAmount: 0.0001,
    minTradeUsdt: 5,
  });
  render(<ExchangePositionLines {...chartOf(true)} />);
  await act(() => vi.advanceTimersByTimeAsync(1000));
  expect(screen.queryAllByRole("button", { name: "+ SL" })).toHaveLength(buttons);
});

test("the liquidation price of a planned position is only shown on charts of the same exchange", () => {
  const exchanges = { okx: 100_914, bitget: 95_620 };
  const chart = chartOf(true);
  const leave = Object.entries(exchanges).map(([exchange, price]) => {
    setCryptoCatalogue(["BTCUSDT"], ["BTCUSDT"], exchange);
    const ticket = { panelId: exchange, symbol: "BTCUSD", account: `crypto-${exchange}`, market: "futures" } as const;
    previewLines.change(exchange, { line: { price, label: "~LIQ", title: "", confidence: "good" } });
    return renderHook(() => useOpenTicket(ticket)).unmount;
  });
  render(<ExchangePositionLines {...chart} />);
  const shown = () => chart.exchangeRecord.getState().lines.positions?.lines.liqPreview?.map(({ price }) => price);
  expect(shown()).toEqual([95_620]);
  act(() => previewLines.change("okx", { line: null }));
  expect(shown()).toEqual([95_620]);
  for (const each of leave) act(each);
  act(() => forgetPanel("bitget"));
  expect(shown()).toEqual([]);
  clearCryptoCatalogue();
});
