import { isRecord } from "../../../../src/page-api/is-record";
import { refusalOf } from "../../../../src/page-api/refusal";
import { isPositive } from "../../../state/numbers";
import { statusOf } from "../../../state/server/api-client";
import type { CryptoOpenOrder } from "../../../state/server/crypto-types";
import { withoutDust } from "../../crypto/decimal-text";

export const SPOT_ORDER_SIDES = ["buy", "sell"] as const;
export type SpotSide = (typeof SPOT_ORDER_SIDES)[number];

/** Why the open orders can't be read. The message has the text key "cryptoLevelLines.abrufGrund.<value>". */
export type OrdersFault =
  | "auth"
  | "nicht_verbunden"
  | "nicht_unterstuetzt"
  | "limit"
  | "server"
  | "netz"
  | "antwort_ungueltig"
  | "boerse_unpassend"
  | "symbol_unpassend"
  | "unbekannt";

export interface SpotOrder extends CryptoOpenOrder {
  market: "spot";
  side: SpotSide;
  price: number | null;
  size: number;
}

export type SpotOrdersCheck = { ok: true; orders: SpotOrder[] } | { ok: false; grund: OrdersFault };

/** Returns the part of the order that isn't filled yet. */
export const openSizeOf = ({ size, filledSize }: SpotOrder): number =>
  Math.max(0, withoutDust(size - (Number(filledSize) || 0)));

/** Rejects the whole answer if one order is invalid, because a wrong line on the chart is worse than no line. */
export function validateSpotOrdersResponse(answer: unknown, exchange: string | null, symbol: string): SpotOrdersCheck {
  const refused = (grund: OrdersFault) => ({ ok: false, grund }) as const;
  if (!isRecord(answer) || answer.ok !== true || !Array.isArray(answer.orders)) return refused("antwort_ungueltig");
  if (exchange && answer.exchange !== exchange) return refused("boerse_unpassend");
  for (const order of answer.orders as unknown[]) {
    if (!isRecord(order)) return refused("antwort_ungueltig");
    if (order.symbol !== symbol) return refused("symbol_unpassend");
    if (!isSpotOrder(order)) return refused("antwort_ungueltig");
  }
  return { ok: true, orders: answer.orders as SpotOrder[] };
}

const isSpotOrder = ({ market, orderId, orderType, side, size, price }: Record<string, unknown>): boolean =>
  market === "spot" &&
  typeof orderId === "string" &&
  orderId !== "" &&
  typeof orderType === "string" &&
  SPOT_ORDER_SIDES.includes(side as SpotSide) &&
  isPositive(size) &&
  (price === null || isPositive(price));

export function cryptoOrdersErrorReason(error: unknown): OrdersFault {
  const refusal = refusalOf(error);
  if (!refusal) return statusOf(error) === undefined ? "unbekannt" : "netz";
  const { status, code } = refusal;
  if (status === 401 || status === 403) return "auth";
  if (status === 409 || code === "not_connected") return "nicht_verbunden";
  if (status === 400 && code === "trading_not_supported") return "nicht_unterstuetzt";
  if (status === 429) return "limit";
  return status >= 500 ? "server" : "unbekannt";
}
