import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { ChartOverlayProps } from "../../../chart/contract";
import { createExchangeRecord } from "../../../chart/exchange-record";
import { ChartPositionsFilterStore } from "../../../chart/positions-filter-store";
import { ChartNoticeContext } from "../../../controls/chart-notice-context";
import { AuthStore } from "../../../state/server/auth-store";
import { installHost, serverOf } from "../../../state/test-host";
import { ExchangePositionLines } from "./ExchangePositionLines";

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test.each([true, false])(
  "a chart says when nobody knows whether there are positions (connected: %s)",
  async (connected) => {
    vi.useFakeTimers();
    AuthStore.setState({ authenticated: true });
    const refuse = () => {
      throw 500;
    };
    installHost({ api: serverOf({ "/api/crypto/trade/positions": refuse }) });
    const chart = {
      panelId: "c1",
      group: "blue",
      symbol: "BTCUSD",
      digits: 2,
      crypto: { connected, exchangeId: "bitget", exchangeName: "Bitget", pair: "BTCUSDT", tier: "verified" },
      exchangeRecord: createExchangeRecord("bitget", "BTCUSDT"),
      barsRef: { current: [] },
    } as unknown as ChartOverlayProps;
    const notices = document.body.appendChild(document.createElement("div"));
    render(
      <ChartNoticeContext value={notices}>
        <ExchangePositionLines {...chart} />
      </ChartNoticeContext>,
    );
    for (const ms of [1000, 6000]) await act(() => vi.advanceTimersByTimeAsync(ms));
    expect(screen.getByRole("status").textContent).toContain("nicht, dass keine Positionen offen sind");

    act(() => ChartPositionsFilterStore.getState().setSichtbarGruppe("blue", "crypto-bitget", false));
    expect(screen.queryByRole("status")).toBeNull();
    ChartPositionsFilterStore.getState().setSichtbarGruppe("blue", "crypto-bitget", true);
  },
);
