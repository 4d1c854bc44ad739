import { quietly } from "../../../state/quietly";
import { soonOrFailed } from "../../../state/server/api-client";
import { cryptoTradeApi } from "../../../state/server/crypto-routes";
import { plainNumber } from "../../../ui/decimal";
import { amountOf, askOrder } from "../orders/ask-order";
import { runMakerFollowLoop } from "./follow-loop";
import { makerClientOid } from "./maker-step";
import type { MakerBoerse } from "./order-state";
import { followSettings, type MakerRunRequest } from "./run-types";

/** The page itself places, checks and moves the order; it stays where it is when the page goes. Answers how to stop. */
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
 * A run moves its order every other second, and leaves as much free as before: were every chart to read its pair's terms each
 * time, the server would soon refuse the orders, too. When the run ends, all is read anew.
 */
const CHANGED = { byOrder: ["orders", "positions"], byCancel: ["orders"] } as const;

/** The orders of one run, placed as post-only on the exchange's futures market. */
export function createFuturesMakerBoerse(request: MakerRunRequest): MakerBoerse {
  const { exchangeId: exchange, exSymbol: symbol, seite, aktion, extra } = request;
  const keys = new Map<string, string>();
  /** By the id that was asked for: under which the exchange knows the order. */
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
      // The server refuses it without the user's word: what is missing there is no matter of types.
      const acknowledged = extra as { leverage_acknowledged: true };
      const body = { ...order, price: plainNumber(preis), force: "post_only", exchange, ...acknowledged };
      request.merkeOrder?.({ clientOid: kennung, size });
      // Nobody could stop the run while it waits. What got there without an answer is found by its id.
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
