import type { PriceLine } from "../../../chart/price-line";
import type { Lookup } from "../../../texts";
import { openSizeOf, type SpotOrder } from "./spot-orders";

export interface SpotLinesInput {
  orders: readonly SpotOrder[];
  /** 0 without a holding. */
  average: number;
  /** As prices are shown, and sums of money. */
  price(value: number): string;
  money(value: number): string;
  /** It takes the pair's rule, and to know where they wait now. */
  canMove: boolean;
  isBusy(orderId: string): boolean;
  t: Lookup;
  onMove(order: SpotOrder, price: number): void;
  onCancel(order: SpotOrder): void;
}

/** Where the coins that are held were bought, and the limit orders that wait to sell them or to buy more. */
export function spotLines(input: SpotLinesInput): PriceLine[] {
  const { orders, average, t } = input;
  const own = { source: "position", draggable: false, exactLabel: true } as const;
  const lines = orders.flatMap((order): PriceLine[] => {
    const { orderId, side, orderType, price } = order;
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
    const move = { draggable: true, onDragEnd: (to: number) => input.onMove(order, to) };
    return [{ ...line, ...(input.canMove && move), ...cancel }];
  });
  if (!(average > 0)) return lines;
  const label = `${t("cryptoLevelLines.avgEntry")} ${input.price(average)}`;
  return [{ ...own, id: "spot-average", price: average, kind: "holding", label }, ...lines];
}

/** What a sale would bring against the average entry, or what a purchase would cost. */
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
