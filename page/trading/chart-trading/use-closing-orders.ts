import { useEffect, useState } from "react";
import type { PriceLine } from "../../chart/price-line";
import type { CryptoPosition, CryptoSymbolRule } from "../../state/server/crypto-types";
import { futuresOrder, takeAway } from "../crypto/acts/take-away";
import type { ChartOrderLine, ChartPlanLine } from "../crypto/orders/order-lines";
import { useRuleOf } from "../crypto/pair/kept-rules";
import { type ChartMarket, followMarket, UNKNOWN_MARKET } from "./market-reads";
import { tradeLines } from "./trade-lines";

interface ClosingOrders {
  /**
   * The pair's trading rules, such as the price steps, as the exchange last reported them. They may be outdated, but
   * they let the user add a stop without waiting for the exchange's answer.
   */
  rule: CryptoSymbolRule | null;
  /** The open orders that close the position. The user can cancel these orders, but not move them. */
  orders: readonly PriceLine[];
  /** True if some of the orders couldn't be read. */
  isUnknown: boolean;
  /** The question to show before an order is cancelled. */
  asked: { question: string; yes: () => void } | null;
  dropAsked: () => void;
}

/**
 * Returns the orders and stops that wait to close a position. Some orders reserve a part of the position. The user
 * can't close this part in another way until the order is cancelled.
 */
export function useClosingOrders(exchange: string, position: CryptoPosition): ClosingOrders {
  const { symbol: pair, holdSide } = position;
  const rule = useRuleOf(exchange, pair, "futures");
  const [market, setMarket] = useState<ChartMarket>(UNKNOWN_MARKET);
  useEffect(
    () => followMarket(exchange, pair, (part) => setMarket((known) => ({ ...known, ...part }))),
    [exchange, pair],
  );

  const [asked, setAsked] = useState<ClosingOrders["asked"]>(null);
  const isClosing = ({ art, seite }: ChartOrderLine | ChartPlanLine) => art === "schliessen" && seite === holdSide;
  const { futuresOrders = [] } = tradeLines({
    market: { ...market, orders: market.orders.filter(isClosing), plans: market.plans.filter(isClosing) },
    draft: null,
    draftKind: null,
    moved: null,
    makerPrices: { long: null, short: null },
    isBusy: false,
    isOfRun: () => false,
    onMove: () => {},
    onMoved: () => {},
    onRemove: (line) => {
      const order = futuresOrder(exchange, pair, line, market.rule?.pricePrecision);
      const ask = (yes: () => void) => setAsked({ question: order.question, yes });
      // The dialog covers its panel, so the outcome is shown over the page.
      takeAway(order, { place: "the position's stops dialog", panelId: "", ask });
    },
    onDraftMove: () => {},
    onDraftRemove: () => {},
  });
  return {
    rule,
    // These orders are listed in a dialog, which can't ask the user to confirm a new price. So don't let the user
    // change the prices.
    orders: futuresOrders.map((line) => ({ ...line, draggable: false })),
    isUnknown: market.bestand === "fehler" || market.isPlansUnknown,
    asked,
    dropAsked: () => setAsked(null),
  };
}
