import { expect, test } from "vitest";
import { t } from "../../../texts";
import { spotLines } from "./spot-lines";
import { cryptoOrdersErrorReason, type SpotOrder, validateSpotOrdersResponse } from "./spot-orders";

const SELL: SpotOrder = {
  orderId: "1",
  symbol: "BTCUSDT",
  market: "spot",
  orderType: "limit",
  side: "sell",
  price: 700,
  size: 0.5,
};

test.each([
  [{}, null],
  [{ orderType: "market", price: null }, null],
  [{ market: "futures" }, "antwort_ungueltig"],
  [{ orderId: "" }, "antwort_ungueltig"],
  [{ side: "long" }, "antwort_ungueltig"],
  [{ price: 0 }, "antwort_ungueltig"],
  [{ symbol: "ETHUSDT" }, "symbol_unpassend"],
])("an answer that contains an order with %o is accepted or rejected as a whole", (change, grund) => {
  const answer = { ok: true, exchange: "bitget", orders: [SELL, { ...SELL, ...change }] };
  const check = validateSpotOrdersResponse(answer, "bitget", "BTCUSDT");
  expect(check.ok ? null : check.grund).toBe(grund);
  expect(validateSpotOrdersResponse(answer, "okx", "BTCUSDT")).toEqual({ ok: false, grund: "boerse_unpassend" });
});

test.each([
  [{ status: 0 }, "netz"],
  [{ status: 403 }, "auth"],
  [{ status: 409 }, "nicht_verbunden"],
  [{ status: 400, data: { error: "not_connected" } }, "nicht_verbunden"],
  [{ status: 400, data: { error: "trading_not_supported" } }, "nicht_unterstuetzt"],
  [{ status: 429 }, "limit"],
  [{ status: 502 }, "server"],
  [new Error("odd"), "unbekannt"],
])("returns the reason for the error %o", (error, grund) => {
  expect(cryptoOrdersErrorReason(error)).toBe(grund);
});

test("an order's label shows the profit or the cost of the part that isn't filled yet", () => {
  const orders = [
    SELL,
    { ...SELL, orderId: "2", side: "buy", price: 500, size: 3, filledSize: 1 } as const,
    { ...SELL, orderId: "3", orderType: "market", price: null },
  ];
  const labelsAt = (average: number) =>
    spotLines({
      orders,
      average,
      price: String,
      money: String,
      canMove: true,
      isBusy: () => false,
      dragged: null,
      t,
      onDrag: () => {},
      onMove: () => {},
      onCancel: () => {},
    }).map(({ label }) => label);
  expect(labelsAt(600)).toEqual(["Ø-Einstieg 600", "Limit-Verkauf 700  +50 USDT", "Nachkauf 500  1000 USDT"]);
  expect(labelsAt(0)[0]).toBe("Limit-Verkauf 700");
});
