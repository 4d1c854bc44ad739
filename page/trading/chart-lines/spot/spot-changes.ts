import { t } from "../../../texts";
import { plainNumber } from "../../../ui";
import type { Move } from "../../crypto/acts/move-order";
import type { WaitingOrder } from "../../crypto/acts/take-away";
import { checkedAs, validateSpotOrder } from "../../crypto/order-rules";
import { spotOrderName } from "./spot-lines";
import { openSizeOf, type SpotOrder } from "./spot-orders";
import type { SpotPair } from "./use-spot-news";

/**
 * Returns what is needed to cancel a spot order: the command and the success message. `write` formats a price for this
 * message.
 */
export function waitingCoins(
  { exchange, pair }: SpotPair,
  order: SpotOrder,
  write: (price: number) => string,
): WaitingOrder {
  const { orderId, side, price } = order;
  return {
    cancel: { kind: "cancel", request: { market: "spot", symbol: pair, orderId, exchange } },
    done: t("cryptoLevelLines.cancelled", { kind: spotOrderName(side, t), price: write(price ?? 0) }),
  };
}

export function movedCoins(place: SpotPair, order: SpotOrder, to: number, write: (price: number) => string): Move {
  const { cancel, done: gone } = waitingCoins(place, order, write);
  const { side } = order;
  return {
    ...place,
    cancel,
    gone,
    size: openSizeOf(order),
    limit: { buys: side === "buy", price: to },
    order: (coins, rule, more) => {
      const terms = { symbol: place.pair, side, size: plainNumber(coins), price: to, rule };
      const check = validateSpotOrder({ ...terms, orderType: "limit" });
      return checkedAs(check, (order) => ({ kind: "order", request: { ...order, ...more } }));
    },
    isLeveraged: false,
    question: "",
    done: t("cryptoLevelLines.moved", { price: write(to) }),
    lost: "chartOrder.storniertNichtNeu",
  };
}
