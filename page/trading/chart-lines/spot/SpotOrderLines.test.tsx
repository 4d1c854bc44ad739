import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiFetchRequest } from "../../../../src/page-api/types";
import type { ChartOverlayProps } from "../../../chart/contract";
import { createExchangeRecord } from "../../../chart/exchange-record";
import { clearCryptoCatalogue, setCryptoCatalogue } from "../../../state/accounts/symbols/crypto-catalogue";
import { AuthStore } from "../../../state/server/auth-store";
import { SettingsStore } from "../../../state/settings-store";
import { installHost, serverOf } from "../../../state/test-host";
import { t } from "../../../texts";
import { toast, watchPlace } from "../../../ui";
import { SpotOrderLines } from "./SpotOrderLines";

const TRADE = "/api/crypto/trade";
const RULE = { pricePrecision: 1, quantityPrecision: 4, minTradeAmount: 0.0001, minTradeUsdt: 5, online: true };
const SALE = {
  ...{ orderId: "7", symbol: "BTCUSDT", market: "spot", orderType: "limit", side: "sell" },
  ...{ price: 26_000, size: 0.004, filledSize: 0 },
};

let market: number;
let isAway: boolean;
let placed: Record<string, unknown>[];
const exchangeRecord = createExchangeRecord("bitget", "BTCUSDT");
const container = document.createElement("div");
let endPlace: () => void;

beforeEach(async () => {
  vi.useFakeTimers();
  [market, isAway, placed] = [25_000, false, []];
  const ok = { ok: true, exchange: "bitget" };
  const order = ({ method, body }: ApiFetchRequest) => {
    placed.push((body as Record<string, unknown>) ?? { method });
    return { ...ok, orderId: "8" };
  };
  installHost({
    api: serverOf({
      [`${TRADE}/meta`]: () => ({ ...ok, market: "spot", symbol: "BTCUSDT", rule: RULE }),
      [`${TRADE}/orders`]: () => {
        if (isAway) throw 502;
        return { ...ok, orders: [SALE] };
      },
      [`${TRADE}/positions`]: () => {
        // The cancelled sell order no longer reserves its coins.
        const available = placed.some(({ method }) => method === "DELETE") ? SALE.size : 0;
        return { ...ok, spot: { assets: [{ coin: "BTC", available }] } };
      },
      [`${TRADE}/order`]: order,
      [`${TRADE}/order-info`]: () => ({ found: true, orderId: "8", status: "filled", gefuellteMenge: 0.004 }),
    }),
  });
  vi.stubGlobal("fetch", async () => {
    const ticker = { symbol: "BTCUSDT", bidPr: `${market - 1}`, askPr: `${market + 1}`, ts: `${Date.now()}` };
    return Response.json({ code: "00000", data: [ticker] });
  });
  AuthStore.setState({ authenticated: true, userId: "u1" });
  setCryptoCatalogue(["BTCUSDT"], [], "bitget");
  SettingsStore.getState().setCryptoOrderMoveConfirm(false);
  document.body.append(container);
  endPlace = watchPlace("c1", container);
  const crypto = { connected: true, exchangeId: "bitget", exchangeName: "Bitget", pair: "BTCUSDT", tier: "verified" };
  const chart = { panelId: "c1", symbol: "BTCUSD", digits: 1, crypto, exchangeRecord };
  render(<SpotOrderLines {...(chart as unknown as ChartOverlayProps)} />);
  await settle();
});
afterEach(() => {
  cleanup();
  endPlace();
  clearCryptoCatalogue();
  SettingsStore.getState().setCryptoOrderMoveConfirm(true);
  for (const { id } of toast.list()) toast.dismiss(id);
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const settle = (ms = 100) => act(() => vi.advanceTimersByTimeAsync(ms));
const line = () =>
  Object.values(exchangeRecord.getState().lines)
    .flatMap(({ lines }) => lines.spot ?? [])
    .find(({ id }) => id === "spot-7");
const drag = async (to: number) => {
  act(() => line()?.onDragEnd?.(to));
  await settle();
};

test("moving a sale below the market price always asks first, because the coins would be sold at once", async () => {
  await drag(24_900);
  screen.getByText(t("chartOrder.sofort"));
  expect(placed).toEqual([]);
  fireEvent.click(screen.getByRole("button", { name: t("cryptoLevelLines.yes") }));
  await settle();
  expect(placed).toMatchObject([{ method: "DELETE" }, { side: "sell", price: "24900" }]);
  expect(toast.list().map(({ text }) => text)).toEqual([expect.stringContaining("sofort ausgeführt")]);
});

test("moving an order that keeps waiting doesn't ask if the user has switched the question off", async () => {
  await drag(25_500);
  expect(placed).toMatchObject([{ method: "DELETE" }, { price: "25500" }]);
});

test("a dragged order shows the price that it will get, and returns if it isn't moved", () => {
  act(() => line()?.onDrag?.(25_500.04));
  expect(line()).toMatchObject({ price: 25_500, label: expect.stringContaining("25500.0") });
  act(() => exchangeRecord.getState().lines.spot?.onDraggingChange?.(false));
  expect(line()?.price).toBe(26_000);
  expect(placed).toEqual([]);
});

test("an order that can't be read any more stays on the chart, dimmed, and can be cancelled but not moved", async () => {
  isAway = true;
  await settle(12_000);
  expect(line()).toMatchObject({ dim: true, draggable: false });
  act(() => line()?.onRemove?.());
  await settle();
  expect(placed).toEqual([{ method: "DELETE" }]);
});
