import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { createElement } from "react";
import { afterEach, describe, expect, test, vi } from "vitest";
import type { ApiFetchRequest } from "../../../src/page-api/types";
import type { BridgeDataSnapshot } from "../../state/accounts/bridge-data";
import { BrokerStore } from "../../state/accounts/broker-store";
import { installHost, serverOf } from "../../state/test-host";
import type { Connection } from "../../state/types";
import { t } from "../../texts";
import { CryptoOrders } from "./CryptoOrders";
import { validateCryptoOpenOrders } from "./crypto-open-orders";
import { bridgeDataFreshness } from "./data-freshness";
import { validateMtPendingConnections, validateMtPendingOrders } from "./mt-pending-orders";

const NOW = 1_000_000;

afterEach(cleanup);

test.each<[string, Partial<BridgeDataSnapshot>, boolean, object]>([
  ["exactly 10 s old is still current", { updatedAt: NOW - 10_000 }, false, { status: "frisch", alterMs: 10_000 }],
  ["more than 10 s old is outdated", { updatedAt: NOW - 10_001 }, false, { status: "veraltet", alterMs: 10_001 }],
  ["a failed poll, at any age", { updatedAt: NOW - 60_000, errorStreak: 2 }, false, { status: "fehler", streak: 2 }],
  ["no network and a failed poll", { updatedAt: NOW - 1, errorStreak: 2 }, true, { status: "offline" }],
  [
    "a time in the future, no network and a failed poll",
    { updatedAt: NOW + 1, errorStreak: 2 },
    true,
    { status: "ungueltige_zeit" },
  ],
  ["no data yet", { updatedAt: 0 }, true, { status: "keine_daten" }],
])("bridge data: %s", (_, patch, offline, expected) => {
  const snapshot = { data: {}, updatedAt: NOW, errorStreak: 0, ...patch };
  expect(bridgeDataFreshness(snapshot, NOW, offline)).toMatchObject(expected);
});

describe("a list with an invalid order is rejected completely", () => {
  const order = { ticket: "7", symbol: "EURUSD", type: "buy_limit", volume: 0.5, price: 1.08 };

  test.each<[string, unknown, object]>([
    ["a valid order", [order], { art: "gemeldet", orders: [{ ticket: "7", typ: { bekannt: "buy_limit" }, sl: null }] }],
    ["ticket and type as numbers", [{ ...order, ticket: 7, type: 5 }], { orders: [{ typ: { bekannt: "sell_stop" } }] }],
    ["0 for no stop and no target", [{ ...order, sl: 0, tp: 0 }], { orders: [{ sl: null, tp: null }] }],
    ["an unknown type", [{ ...order, type: 6 }], { orders: [{ typ: { unbekannt: "6" } }] }],
    ["an invalid type", [order, { ...order, ticket: "8", type: 2.5 }], { art: "ungueltig", grund: "zeile" }],
    ["a volume of zero", [{ ...order, volume: 0 }], { art: "ungueltig", grund: "zeile" }],
    ["a price of zero", [{ ...order, price: 0 }], { art: "ungueltig", grund: "zeile" }],
    ["the same ticket twice", [order, { ...order, ticket: 7 }], { art: "ungueltig", grund: "duplikat" }],
    ["an object instead of a list", {}, { art: "ungueltig", grund: "kein_array" }],
    ["no orders", undefined, { art: "fehlt" }],
  ])("MetaTrader: %s", (_, orders, expected) => {
    expect(validateMtPendingOrders(orders, "A")).toMatchObject(expected);
  });

  test("an account that is reported twice counts as invalid", () => {
    const account = { connectionId: "A", status: "connected", broker: "Nordwind", orders: [order] };
    const data = { connections: [account, { ...account, orders: [] }, { id: "B", platform: "crypto" }, { id: "C" }] };
    expect(validateMtPendingConnections(data)).toMatchObject({
      verbindungen: [
        { connectionId: "A", label: "Nordwind", connected: false, befund: { grund: "duplikat_kontext" } },
        { connectionId: "C", label: "C", connected: false, status: null, befund: { art: "fehlt" } },
      ],
    });
    expect(validateMtPendingConnections({ connections: [account, { status: "connected" }] })).toMatchObject({
      grund: "id",
    });
  });

  const open = {
    market: "spot",
    symbol: "BTCUSDT",
    orderId: "1",
    orderType: "limit",
    side: "buy",
    size: 1,
    status: "new",
  };
  const answer = { ok: true, exchange: "bitget", orders: [open] };

  test.each<[string, object, object]>([
    ["a valid order", {}, { ok: true, orders: [{ price: null, reduceOnly: null, createdAt: null }] }],
    ["an answer about another exchange", { exchange: "okx" }, { grund: "boerse_unpassend" }],
    ["an order on another market", { orders: [{ ...open, market: "futures" }] }, { grund: "markt_unpassend" }],
    ["'long' instead of 'buy'", { orders: [{ ...open, side: "long" }] }, { grund: "antwort_ungueltig" }],
    ["a size as a string", { orders: [{ ...open, size: "1" }] }, { grund: "antwort_ungueltig" }],
    ["the same order twice", { orders: [open, open] }, { grund: "duplikat" }],
    ["an error", { ok: false }, { grund: "antwort_ungueltig" }],
  ])("exchange: %s", (_, patch, expected) => {
    expect(validateCryptoOpenOrders({ ...answer, ...patch }, "bitget", "spot")).toMatchObject(expected);
  });

  test("exchange: a futures order whose side says what it closes", () => {
    const futures = { ...answer, orders: [{ ...open, market: "futures", side: "close_short" }] };
    const orders = [{ side: "buy", tradeSide: "close" }];
    expect(validateCryptoOpenOrders(futures, "bitget", "futures")).toMatchObject({ ok: true, orders });
  });
});

test("when the orders can't be read any more, the last known ones stay in the list and can be cancelled", async () => {
  vi.useFakeTimers();
  let isAway = false;
  const cancelled: string[] = [];
  // The server may send amounts as strings.
  const order = { market: "spot", symbol: "BTCUSDT", orderId: "1", orderType: "limit", side: "buy", size: "1" };
  const orders = ({ url }: ApiFetchRequest) => {
    if (isAway) throw 502;
    const isSpot = new URL(url).searchParams.get("market") === "spot";
    return { ok: true, exchange: "bitget", orders: isSpot ? [{ ...order, status: "live", price: "90" }] : [] };
  };
  const api = serverOf({
    "/api/crypto/trade/orders": orders,
    "/api/crypto/trade/plan-order": () => ({ ok: true, exchange: "bitget", plans: [] }),
    "/api/crypto/trade/order": ({ method }) => ({ ok: cancelled.push(String(method)) > 0 }),
  });
  installHost({ api });
  const exchange = { id: "crypto-bitget", platform: "crypto", label: "Bitget", enabled: true, state: "connected" };
  BrokerStore.getState().setConnections([exchange as Connection]);
  render(createElement(CryptoOrders, { panelId: "pending" }));
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  await pass(100);
  isAway = true;
  await pass(60_000);
  expect(screen.getAllByText(/^Abruf fehlgeschlagen/)).toHaveLength(2);
  fireEvent.click(screen.getByRole("button", { name: new RegExp(t("chartOrder.stornierenTitel")) }));
  fireEvent.click(screen.getByRole("button", { name: t("cryptoLevelLines.yes") }));
  await pass(100);
  expect(cancelled).toEqual(["DELETE"]);
  vi.useRealTimers();
});

test("an exchange that the server can't reach still counts as connected, and stays chosen", async () => {
  const refuse = () => {
    throw 409;
  };
  installHost({ api: serverOf({ "/api/crypto/trade/orders": refuse, "/api/crypto/trade/plan-order": refuse }) });
  const exchange = { id: "crypto-bitget", platform: "crypto", label: "Bitget", enabled: true } as Connection;
  const become = (state: string) => act(async () => BrokerStore.getState().setConnections([{ ...exchange, state }]));
  await become("connected");
  render(createElement(CryptoOrders, { panelId: "pending" }));
  await become("connecting");
  expect(screen.queryByText(/Keine Börse verbunden/)).toBeNull();
  expect(await vi.waitFor(() => screen.getAllByText(/fehlgeschlagen: Börse nicht verbunden/))).toHaveLength(2);
  await become("connected");
  expect(screen.queryByText("Noch nicht abgerufen.")).toBeNull();
});
