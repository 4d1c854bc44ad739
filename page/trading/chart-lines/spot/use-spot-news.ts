import { useMemo } from "react";
import type { CryptoSymbolRule } from "../../../state/server/crypto-types";
import { openOrders, pairTerms, spotFills, useKnown } from "../../crypto/pair/pair-facts";
import { computeSpotFillPosition } from "../../crypto/positions/spot-fills";
import { cryptoOrdersErrorReason, type SpotOrdersCheck, validateSpotOrdersResponse } from "./spot-orders";

export interface SpotNews {
  /** Null before the first answer. */
  orders: SpotOrdersCheck | null;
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
  const { value: answer, askedAt, fault } = useKnown(openOrders, place);
  const { value: terms } = useKnown(pairTerms, place);
  const { value: bought } = useKnown(spotFills, place);
  const orders = useMemo(() => {
    if (fault !== null) return { ok: false, grund: cryptoOrdersErrorReason(fault) } as const;
    return askedAt === null ? null : validateSpotOrdersResponse(answer, exchange, pair);
  }, [answer, askedAt, fault, exchange, pair]);
  const average = useMemo(() => {
    const { position, avgEntry } = computeSpotFillPosition(bought?.fills ?? []);
    return position > 0 ? avgEntry : 0;
  }, [bought]);
  return useMemo(() => ({ orders, rule: terms?.rule ?? null, average }), [orders, terms, average]);
}

export const refreshSpotOrders = (pair: SpotPair): void => openOrders.refresh(placeOf(pair));

const placeOf = ({ exchange, pair }: SpotPair) => ({ exchange, market: "spot", symbol: pair }) as const;
