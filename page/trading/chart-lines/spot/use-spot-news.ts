import { useMemo } from "react";
import type { CryptoSymbolRule } from "../../../state/server/crypto-types";
import { useRuleOf } from "../../crypto/pair/kept-rules";
import { openOrders, pairTerms, spotFills, useKnown } from "../../crypto/pair/pair-facts";
import { computeSpotFillPosition } from "../../crypto/positions/spot-fills";
import {
  cryptoOrdersErrorReason,
  type OrdersFault,
  type SpotOrdersCheck,
  validateSpotOrdersResponse,
} from "./spot-orders";

export interface SpotNews {
  /** As they were told last; null before the first answer. */
  orders: SpotOrdersCheck | null;
  /** Why they can't be read now. */
  fault: OrdersFault | null;
  rule: CryptoSymbolRule | null;
  /** What the coins held cost on average; 0 without any. */
  average: number;
}

export interface SpotPair {
  exchange: string;
  /** The exchange's name of it. */
  pair: string;
}

/** Open orders and holding of a spot pair. */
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
  const average = useMemo(() => {
    const { position, avgEntry } = computeSpotFillPosition(bought?.fills ?? []);
    return position > 0 ? avgEntry : 0;
  }, [bought]);
  return useMemo(() => ({ orders, fault, rule, average }), [orders, fault, rule, average]);
}

export const refreshSpotOrders = (pair: SpotPair): void => openOrders.refresh(placeOf(pair));

const placeOf = ({ exchange, pair }: SpotPair) => ({ exchange, market: "spot", symbol: pair }) as const;
