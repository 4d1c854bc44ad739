import { t } from "../../../texts";
import { plainNumber } from "../../../ui";
import { tellFault } from "../../commands/tell-outcome";
import { type OrderCheck, validateSpotOrder } from "../../crypto/order-rules";
import type { CancelCommand, ExchangeCommand } from "../../crypto/sending/exchange-commands";
import { replaceOrder } from "../../crypto/sending/replace-order";
import { pressExchangeAction } from "../../crypto/sending/send-exchange-command";
import { spotOrderName } from "./spot-lines";
import { openSizeOf, type SpotOrder } from "./spot-orders";
import { refreshSpotOrders, type SpotNews, type SpotPair } from "./use-spot-news";

export interface SpotMove {
  order: SpotOrder;
  newPrice: number;
  /** Of the new price: see `fillsAtOnce`. */
  isAtOnce: boolean | null;
}

export interface SpotRoad extends SpotPair {
  panelId: string;
  /** What is known of the pair by now. */
  news: () => SpotNews;
  /** What requests say of a community exchange. */
  flag: () => { unverified_acknowledged?: true };
  /** As prices are shown. */
  price: (value: number) => string;
}

/** Why it can't be moved; null when nothing stands against it. */
export function faultOf(order: SpotOrder, { orders, rule }: SpotNews): string | null {
  const isThere =
    orders?.ok &&
    orders.orders.some(
      ({ orderId, side, size, price }) =>
        orderId === order.orderId && side === order.side && size === order.size && price === order.price,
    );
  if (!isThere) return t("cryptoLevelLines.bestandUnbestaetigt");
  return rule ? null : t("cryptoLevelLines.rulesUnavailable");
}

export const spotCancel = ({ exchange, pair }: SpotPair, { orderId }: SpotOrder): CancelCommand => ({
  kind: "cancel",
  request: { market: "spot", symbol: pair, orderId, exchange },
});

export const cancelledText = ({ side, price }: SpotOrder, write: SpotRoad["price"]): string =>
  t("cryptoLevelLines.cancelled", { kind: spotOrderName(side, t), price: write(price ?? 0) });

/** Places the order anew at another price, and tells what became of it. */
export async function moveSpotOrder(change: SpotMove, road: SpotRoad, isWanted = false): Promise<void> {
  const { order, newPrice, isAtOnce } = change;
  const { exchange, pair: symbol, panelId, price } = road;
  const { side } = order;
  const refuse = (text: string) => {
    tellFault(panelId, text);
    refreshSpotOrders(road);
  };
  const fault = faultOf(order, road.news());
  if (fault) return refuse(fault);
  const { rule } = road.news();
  if (!rule) return;
  const newOrder = (size: number): OrderCheck<ExchangeCommand> => {
    const wanted = { symbol, side, orderType: "limit", size: plainNumber(size), price: newPrice, rule } as const;
    const check = validateSpotOrder(wanted);
    return check.ok
      ? { ok: true, body: { kind: "order", request: { ...check.body, exchange, ...road.flag() } } }
      : check;
  };
  const planned = newOrder(openSizeOf(order));
  if (!planned.ok)
    return refuse(t("cryptoLevelLines.replacementInvalid", { reason: t(`cryptoTrade.err.${planned.errorKey}`) }));
  const press = { panelId, isWanted, onWanted: () => void moveSpotOrder(change, road, true) };
  await pressExchangeAction(planned.body, press, (pressedAt) =>
    replaceOrder({
      pressedAt,
      cancel: spotCancel(road, order),
      order: newOrder,
      panelId,
      done: () => t(isAtOnce ? "cryptoTrade.orderPlaced" : "cryptoLevelLines.moved", { price: price(newPrice) }),
      lost: (error) => t("cryptoLevelLines.replaceFailed", { error }),
      unclear: (hint) => `${cancelledText(order, price)} ${hint}`,
    }),
  );
}
