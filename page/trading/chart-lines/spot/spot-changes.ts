import { t } from "../../../texts";
import { plainNumber } from "../../../ui";
import { tellFault } from "../../commands/tell-outcome";
import { type OrderCheck, validateSpotOrder } from "../../crypto/order-rules";
import type { ExchangeCommand } from "../../crypto/sending/exchange-commands";
import { replaceOrder } from "../../crypto/sending/replace-order";
import { pressExchangeAction, pressExchangeCommand } from "../../crypto/sending/send-exchange-command";
import { spotOrderName } from "./spot-lines";
import { openSizeOf, type SpotOrder } from "./spot-orders";
import { refreshSpotOrders, type SpotNews, type SpotPair } from "./use-spot-news";

export interface SpotChange {
  order: SpotOrder;
  /** Null cancels it. */
  newPrice: number | null;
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

/** Why the change can't be made; null when nothing stands against it. */
export function faultOf({ order, newPrice }: SpotChange, { orders, rule }: SpotNews): string | null {
  const isThere =
    orders?.ok &&
    orders.orders.some(
      ({ orderId, side, size, price }) =>
        orderId === order.orderId && side === order.side && size === order.size && price === order.price,
    );
  if (!isThere) return t("cryptoLevelLines.bestandUnbestaetigt");
  return newPrice !== null && !rule ? t("cryptoLevelLines.rulesUnavailable") : null;
}

/** Cancels the order, or places it anew at another price, and tells what became of it. */
export async function changeSpotOrder(change: SpotChange, road: SpotRoad, isWanted = false): Promise<void> {
  const { order, newPrice } = change;
  const { exchange, pair: symbol, panelId, price } = road;
  const { orderId, side } = order;
  const refuse = (text: string) => {
    tellFault(panelId, text);
    refreshSpotOrders(road);
  };
  const fault = faultOf(change, road.news());
  if (fault) return refuse(fault);
  const press = { panelId, isWanted, onWanted: () => void changeSpotOrder(change, road, true) };
  const cancel: ExchangeCommand = { kind: "cancel", request: { market: "spot", symbol, orderId, exchange } };
  const cancelled = () =>
    t("cryptoLevelLines.cancelled", { kind: spotOrderName(side, t), price: price(order.price ?? 0) });
  if (newPrice === null) {
    await pressExchangeCommand(cancel, { ...press, done: cancelled });
    return;
  }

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
  await pressExchangeAction(planned.body, press, () =>
    replaceOrder({
      cancel,
      order: newOrder,
      panelId,
      done: () => t("cryptoLevelLines.moved", { price: price(newPrice) }),
      lost: (error) => t("cryptoLevelLines.replaceFailed", { error }),
      unclear: (hint) => `${cancelled()} ${hint}`,
    }),
  );
}
