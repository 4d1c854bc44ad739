import { useMemo } from "react";
import type { CryptoSymbolRule } from "../../../state/server/crypto-types";
import { listedCoinOf, useRuleOf } from "../../crypto/pair/kept-rules";
import { openOrders, pairTerms, spotFills, useKnown } from "../../crypto/pair/pair-facts";
import { useExchangePositions } from "../../crypto/panel/use-pair-data";
import { computeSpotFillPosition, explains } from "../../crypto/positions/spot-fills";
import {
  cryptoOrdersErrorReason,
  type OrdersFault,
  openSizeOf,
  type SpotOrdersCheck,
  validateSpotOrdersResponse,
} from "./spot-orders";

export interface SpotNews {
  /** The last known orders, or the reason why they are invalid. Null before the first answer. */
  orders: SpotOrdersCheck | null;
  /** Why the orders can't be read now. Null if they can be read. */
  fault: OrdersFault | null;
  rule: CryptoSymbolRule | null;
  /**
   * The average price at which the user bought the coins. 0 if there are no coins that can be sold, or if some prices
   * are unknown.
   */
  average: number;
}

export interface SpotPair {
  exchange: string;
  /** The exchange's name for the pair. */
  pair: string;
}

/** Returns the open orders of a spot pair, and the average price at which the user bought the pair's coins. */
export function useSpotNews({ exchange, pair }: SpotPair): SpotNews {
  const place = placeOf({ exchange, pair });
  const { value: answer, askedAt, fault: error } = useKnown(openOrders, place);
  useKnown(pairTerms, place);
  const rule = useRuleOf(exchange, pair, "spot");
  const { value: bought } = useKnown(spotFills, place);
  const orders = useMemo(
    () => (askedAt === null ? null : validateSpotOrdersResponse(answer, exchange, pair)),
    [answer, askedAt, exchange, pair],
  );
  const fault = error === null ? (orders?.ok === false ? orders.grund : null) : cryptoOrdersErrorReason(error);
  const { reply } = useExchangePositions(exchange);
  const own = listedCoinOf(exchange, pair);
  const average = useMemo(() => {
    const holding = computeSpotFillPosition(bought?.fills ?? []);
    // A sale of all coins often leaves a tiny rest that is too small to be sold. Such a rest needs no line. Compare it
    // with half of the smallest order, because the smallest purchase costs slightly less than the user has typed.
    if (holding.costBasis < (rule?.minTradeUsdt ?? 0) / 2) return 0;
    const assets = reply?.spot?.assets;
    if (!assets) return 0;
    const free = assets.find(({ coin }) => coin === own)?.available ?? 0;
    const sales = orders?.ok ? orders.orders.filter(({ side }) => side === "sell") : [];
    const held = sales.reduce((sum, order) => sum + openSizeOf(order), free);
    return explains(holding, held) ? holding.avgEntry : 0;
  }, [bought, reply, orders, own, rule]);
  return useMemo(() => ({ orders, fault, rule, average }), [orders, fault, rule, average]);
}

const placeOf = ({ exchange, pair }: SpotPair) => ({ exchange, market: "spot", symbol: pair }) as const;
