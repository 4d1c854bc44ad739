import { finiteOrNull, positiveOrNull, textOrNull } from "../numbers";
import { accountKey } from "./identity";

/**
 * An open MetaTrader position, as the bridge program or the server reports it. If only the server sends a field, also
 * copy the field in `withLevelProfits` (`mt-positions.ts`), because the bridge program's rows replace the server's.
 */
export interface MtPosition {
  /** Null if the ticket is unknown. Such a position is shown, but can't be changed or closed. */
  ticket: string | null;
  symbol: string | null;
  /** "buy" or "sell", in lower case. A broker may also send other types. */
  type: string | null;
  volume: number | null;
  openPrice: number | null;
  currentPrice: number | null;
  sl: number | null;
  tp: number | null;
  /** Without the swap. The profit of the whole account includes the swap. */
  profit: number | null;
  /** May always be null, because the bridge program needn't send it. */
  swap: number | null;
  /** The profit if the position is closed at its stop-loss (`slProfit`) or at its take-profit (`tpProfit`). */
  slProfit: number | null;
  tpProfit: number | null;
  openTime: string | null;
  connectionId: string;
  broker: string | null;
  /** The currency of all amounts of this position. */
  currency: string | null;
}

export const ticketKey = (connectionId: string, ticket: string | number): string =>
  `${accountKey(connectionId)}:${ticket}`;
export const quoteKey = (connectionId: string, symbol: string): string => `${accountKey(connectionId)}:${symbol}`;

/**
 * After a partial close, MetaTrader 4 lists the rest of the position with a new ticket. Returns the whole position from
 * the `former` list if `row` is such a rest. `rows` is the list that contains `row`.
 */
export const wholeOfRest = (
  row: MtPosition,
  former: readonly MtPosition[],
  rows: readonly MtPosition[],
): MtPosition | undefined =>
  former.find(
    (whole) =>
      (["connectionId", "symbol", "type", "openPrice"] as const).every((field) => whole[field] === row[field]) &&
      Number(whole.volume) > Number(row.volume) &&
      !rows.some((listed) => isOfOneTicket(listed, whole)),
  );

/**
 * Returns the rest of `whole` if `rows` contains such a rest, and the `former` list doesn't. If there are several, returns
 * the largest one. So if parts of two positions with the same price were closed, the smaller rest is left for the other.
 */
export function restOf(
  whole: MtPosition,
  former: readonly MtPosition[],
  rows: readonly MtPosition[],
): MtPosition | undefined {
  // Return early, because "Close all" calls this function for each of many positions.
  if (rows.some((row) => isOfOneTicket(row, whole))) return undefined;
  return rows
    .filter((row) => !former.some((known) => isOfOneTicket(known, row)) && wholeOfRest(row, [whole], rows))
    .sort((a, b) => Number(b.volume) - Number(a.volume))[0];
}

const isOfOneTicket = (a: MtPosition, b: MtPosition) => a.connectionId === b.connectionId && a.ticket === b.ticket;

/** Replaces every invalid field by null, so that the position is still shown, and no component throws. */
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
    // MetaTrader itself uses 0 for a position without a stop or target.
    sl: positiveOrNull(given.sl ?? given.stopLoss),
    tp: positiveOrNull(given.tp ?? given.takeProfit),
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

/** Returns a string, because commands need one, but the server may send the ticket as a number. */
const ticketOf = (value: unknown): string | null =>
  textOrNull(value) || (Number.isSafeInteger(value) ? String(value) : null);
