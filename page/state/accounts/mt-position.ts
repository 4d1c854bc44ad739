import { finiteOrNull, textOrNull } from "../numbers";
import { accountKey } from "./identity";

/** An open MetaTrader position as its bridge or the server reports it. */
export interface MtPosition {
  /** Null: the position is shown, and nothing can be done to it. */
  ticket: string | null;
  symbol: string | null;
  /** "buy" or "sell", in small letters; the broker may have further words. */
  type: string | null;
  volume: number | null;
  openPrice: number | null;
  currentPrice: number | null;
  sl: number | null;
  tp: number | null;
  /** Without the swap, which the account's own profit includes. */
  profit: number | null;
  swap: number | null;
  /** The money at the stop-loss and at the take-profit. */
  slProfit: number | null;
  tpProfit: number | null;
  openTime: string | null;
  connectionId: string;
  broker: string | null;
  /** Of all its amounts. */
  currency: string | null;
}

export const ticketKey = (connectionId: string, ticket: string | number): string =>
  `${accountKey(connectionId)}:${ticket}`;
export const quoteKey = (connectionId: string, symbol: string): string => `${accountKey(connectionId)}:${symbol}`;

/** Repairs each field by itself: an odd one must cost neither the position nor the page. */
export function normalizeBridgePosition(
  raw: Record<string, unknown> | null | undefined,
  connectionId: string,
  broker: string | null,
  currency: string | null = null,
): MtPosition {
  const given = raw ?? {};
  return {
    ticket: ticketOf(given.ticket),
    symbol: textOrNull(given.symbol),
    type: textOrNull(given.type)?.toLowerCase() ?? null,
    volume: finiteOrNull(given.volume),
    openPrice: finiteOrNull(given.openPrice),
    currentPrice: finiteOrNull(given.currentPrice),
    sl: finiteOrNull(given.sl ?? given.stopLoss),
    tp: finiteOrNull(given.tp ?? given.takeProfit),
    profit: finiteOrNull(given.profit),
    swap: finiteOrNull(given.swap),
    slProfit: finiteOrNull(given.slProfit),
    tpProfit: finiteOrNull(given.tpProfit),
    openTime: textOrNull(given.openTime),
    connectionId,
    broker,
    currency,
  };
}

/** Commands send it as text; the server may list it as a number. */
const ticketOf = (value: unknown): string | null =>
  textOrNull(value) || (Number.isSafeInteger(value) ? String(value) : null);
