import { quietly } from "../../../state/quietly";
import { soonOrFailed } from "../../../state/server/api-client";
import { cryptoTradeApi } from "../../../state/server/crypto-routes";
import { plainNumber } from "../../../ui/decimal";
import { amountOf, askOrder } from "../orders/ask-order";
import { runMakerFollowLoop } from "./follow-loop";
import { makerClientOid } from "./maker-step";
import type { MakerBoerse } from "./order-state";
import { followSettings, type MakerRunRequest } from "./run-types";

/**
 * Starts a maker run in this page instead of on the server. If the page ends, the order stays in the market and no
 * longer follows the price. Returns a function that stops the run.
 */
export const startLocalMakerRun = (request: MakerRunRequest): (() => void) =>
  runMakerFollowLoop({
    seite: request.seite,
    aktion: request.aktion,
    menge: request.menge,
    tick: request.tick,
    boerse: createFuturesMakerBoerse(request),
    einstellungen: followSettings(request),
    melde: request.melde,
  });

/**
 * Which data to load again after each order and each cancel. The leverage and the free margin aren't included, because
 * moving an order doesn't change them. Maker runs move their orders often, and if the server gets too many requests, it
 * also rejects orders.
 */
const CHANGED = { byOrder: ["orders", "positions"], byCancel: ["orders"] } as const;

/** Places, checks and cancels the orders of one maker run on the futures market. All its orders are post-only. */
export function createFuturesMakerBoerse(request: MakerRunRequest): MakerBoerse {
  const { exchangeId: exchange, exSymbol: symbol, seite, aktion, extra } = request;
  const keys = new Map<string, string>();
  /**
   * The exchange may give an order another client order id than the requested one. This map contains the changed ids,
   * by the requested ids.
   */
  const clientOids = new Map<string, string>();
  return {
    kurs: () => quietly(() => request.kurs()),
    offeneOrders: async () => {
      const { orders } = await soonOrFailed(cryptoTradeApi.orders({ exchange, market: "futures", symbol }));
      if (!Array.isArray(orders)) return [];
      return orders.map(({ orderId, size, filledSize }) => {
        const filled = amountOf(filledSize);
        return { orderId: String(orderId), size: Number(size), ...(filled !== null && { filledSize: filled }) };
      });
    },
    kennung: () => {
      const key = request.idempotenzKey();
      const clientOid = makerClientOid(key);
      keys.set(clientOid, key);
      return clientOid;
    },
    setze: async (preis, size, kennung) => {
      const key = keys.get(kennung);
      if (key === undefined) throw new Error("interne Kennung unbekannt");
      const order = { market: "futures", symbol, side: seite, action: aktion, orderType: "limit", size } as const;
      // The user's confirmation may be missing here, although the type requires it. The server then rejects the order.
      const acknowledged = extra as { leverage_acknowledged: true };
      const body = { ...order, price: plainNumber(preis), force: "post_only", exchange, ...acknowledged };
      request.merkeOrder?.({ clientOid: kennung, size });
      // Limit the wait, because the run can't stop meanwhile. Without an answer, the order is found by its client id.
      const reply = await soonOrFailed(cryptoTradeApi.placeOrder(body, key, CHANGED.byOrder));
      const clientOid = reply?.clientOid;
      if (clientOid && typeof clientOid === "string" && clientOid !== kennung) {
        clientOids.set(kennung, clientOid);
        request.merkeOrder?.({ clientOid, size });
      }
      return reply?.orderId ? String(reply.orderId) : null;
    },
    storniere: (orderId) =>
      soonOrFailed(cryptoTradeApi.cancelOrder("futures", symbol, orderId, exchange, CHANGED.byCancel)),
    auskunft: (kennung) => askOrder(exchange, symbol, clientOids.get(kennung) ?? kennung),
  };
}
