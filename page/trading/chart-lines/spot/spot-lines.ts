import type { PriceLine } from "../../../chart/price-line";
import type { Lookup } from "../../../texts";
import { openSizeOf, type SpotOrder } from "./spot-orders";

export interface SpotLinesInput {
  orders: readonly SpotOrder[];
  /** The average price at which the user bought the coins. 0 if there are no coins, or if the price is unknown. */
  average: number;
  /** `price` and `money` format numbers for the labels. */
  price(value: number): string;
  money(value: number): string;
  /** False if the exchange's price and size steps for the pair are unknown, or if the list of orders is outdated. */
  canMove: boolean;
  isBusy(orderId: string): boolean;
  /** The order that the user is dragging, and its current price. */
  dragged: { orderId: string; price: number } | null;
  t: Lookup;
  onDrag(order: SpotOrder, price: number): void;
  onMove(order: SpotOrder, price: number): void;
  onCancel(order: SpotOrder): void;
}

/** Returns the chart lines for open limit orders, and for the average price at which the user bought the coins. */
export function spotLines(input: SpotLinesInput): PriceLine[] {
  const { orders, average, dragged, t } = input;
  const own = { source: "position", draggable: false, exactLabel: true } as const;
  const lines = orders.flatMap((order): PriceLine[] => {
    const { orderId, side, orderType } = order;
    const price = dragged?.orderId === orderId ? dragged.price : order.price;
    if (orderType !== "limit" || price === null) return [];
    const line: PriceLine = {
      ...own,
      id: `spot-${orderId}`,
      price,
      kind: side === "sell" ? "limitSell" : "limitBuy",
      label: orderLabel(order, price, input),
      titleText:
        side === "sell"
          ? `${t("cryptoLevelLines.dragTitle")} · ${t("cryptoLevelLines.limitSellWarning")}`
          : t("cryptoLevelLines.dragTitle"),
    };
    if (input.isBusy(orderId)) return [line];
    const cancel = { onRemove: () => input.onCancel(order), removeTitle: t("cryptoLevelLines.cancelTitle") };
    const move = {
      draggable: true,
      onDrag: (to: number) => input.onDrag(order, to),
      onDragEnd: (to: number) => input.onMove(order, to),
    };
    return [{ ...line, ...(input.canMove && move), ...cancel }];
  });
  if (!(average > 0)) return lines;
  const label = `${t("cryptoLevelLines.avgEntry")} ${input.price(average)}`;
  return [{ ...own, id: "spot-average", price: average, kind: "holding", label }, ...lines];
}

/**
 * Returns an order's label. For a purchase, it contains the cost. For a sale, it contains the profit, if the average
 * price at which the user bought the coins is known.
 */
function orderLabel(order: SpotOrder, at: number, { average, price, money, t }: SpotLinesInput): string {
  const { side } = order;
  const size = openSizeOf(order);
  const title = `${spotOrderName(side, t)} ${price(at)}`;
  if (side === "buy") return `${title}  ${money(at * size)} USDT`;
  if (!(average > 0)) return title;
  const profit = (at - average) * size;
  return `${title}  ${profit < 0 ? "−" : "+"}${money(Math.abs(profit))} USDT`;
}

export const spotOrderName = (side: SpotOrder["side"], t: Lookup): string =>
  t(side === "sell" ? "cryptoLevelLines.limitSell" : "cryptoLevelLines.additionalBuy");
