import { isRecord } from "../../../src/page-api/is-record";
import { isPositive, textOrNull } from "../../state/numbers";
import type { CryptoOpenOrder, CryptoPlanOrder } from "../../state/server/crypto-types";
import { type OrdersFault, SPOT_ORDER_SIDES, type SpotSide } from "../../trading/chart-lines/spot/spot-orders";
import {
  type ChartOrderLine,
  futuresSide,
  parseFuturesLimitOrderLines,
  parsePlanOrderLines,
} from "../../trading/crypto/orders/order-lines";

export const CRYPTO_MARKETS = ["spot", "futures"] as const;
export type OrdersMarket = (typeof CRYPTO_MARKETS)[number];

export interface OpenExchangeOrder {
  exchange: string;
  market: OrdersMarket;
  symbol: string;
  orderId: string;
  side: SpotSide;
  orderType: string;
  price: number | null;
  size: number;
  status: string;
  tradeSide: string | null;
  reduceOnly: boolean | null;
  /** The time at which the order was placed, in ms. */
  createdAt: number | null;
  /** The order's line in a chart. Set only for limit orders on the futures market. */
  line?: ChartOrderLine | undefined;
  /** True for a plan order. The exchange sends such an order to the market only when the trigger price is reached. */
  isPlan?: true;
}

/** The reason why the open orders of an exchange can't be shown. */
export type OpenOrdersFault = OrdersFault | "markt_unpassend" | "duplikat";

export type OpenOrdersCheck =
  { ok: true; orders: readonly OpenExchangeOrder[] } | { ok: false; grund: OpenOrdersFault };

/** Returns all open orders, or an error if any order is invalid, because a missing order would seem to be cancelled. */
export function validateCryptoOpenOrders(answer: unknown, exchange: string, market: OrdersMarket): OpenOrdersCheck {
  const refused = (grund: OpenOrdersFault) => ({ ok: false, grund }) as const;
  if (!isRecord(answer) || answer.ok !== true || !Array.isArray(answer.orders)) return refused("antwort_ungueltig");
  if (answer.exchange !== exchange) return refused("boerse_unpassend");
  const orders: OpenExchangeOrder[] = [];
  for (const order of answer.orders as unknown[]) {
    if (!isRecord(order)) return refused("antwort_ungueltig");
    if (order.market !== market) return refused("markt_unpassend");
    const read = readOrder(order, exchange, market);
    if (!read) return refused("antwort_ungueltig");
    orders.push(read);
  }
  if (new Set(orders.map(({ orderId }) => orderId)).size < orders.length) return refused("duplikat");
  return { ok: true, orders };
}

/**
 * Converts plan orders, which are sent to the market only at their trigger price, to rows for the list of open orders.
 */
export const waitingPlans = (plans: readonly CryptoPlanOrder[], exchange: string): OpenExchangeOrder[] =>
  plans.flatMap((plan) =>
    parsePlanOrderLines([plan], plan.symbol).map(({ orderId, art, seite, menge, trigger }) => {
      const closes = art === "schliessen";
      return {
        exchange,
        market: "futures",
        symbol: plan.symbol,
        orderId,
        side: closes === (seite === "short") ? "buy" : "sell",
        orderType: "stop",
        price: trigger,
        size: menge,
        status: "live",
        tradeSide: closes ? "close" : "open",
        reduceOnly: closes,
        createdAt: null,
        isPlan: true,
      };
    }),
  );

function readOrder(
  order: Record<string, unknown>,
  exchange: string,
  market: OrdersMarket,
): OpenExchangeOrder | undefined {
  const { symbol, orderId, orderType, size, status, price = null, createdAt = null } = order;
  const side = market === "futures" ? futuresSide(order.side) : SPOT_ORDER_SIDES.find((known) => known === order.side);
  if (typeof symbol !== "string" || symbol === "" || typeof orderId !== "string" || orderId === "") return undefined;
  if (typeof orderType !== "string" || !side || !isPositive(size)) return undefined;
  if (price !== null && !isPositive(price)) return undefined;
  if (typeof status !== "string") return undefined;
  if (createdAt !== null && !(typeof createdAt === "number" && Number.isFinite(createdAt) && createdAt >= 0))
    return undefined;
  // A side such as "open_long" already says whether the order opens or closes a position.
  const tradeSide = textOrNull(order.tradeSide) ?? /^(open|close)(?=_)/.exec(String(order.side))?.[0] ?? null;
  const reduceOnly = typeof order.reduceOnly === "boolean" ? order.reduceOnly : null;
  const [line] = parseFuturesLimitOrderLines([order as unknown as CryptoOpenOrder], symbol);
  const own = { symbol, orderId, side, orderType, price, size, status, tradeSide, reduceOnly, createdAt };
  return { exchange, market, ...own, line };
}
