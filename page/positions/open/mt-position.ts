import type { BridgePositionsEvent } from "../../../src/page-api/types";
import { finiteOrNull } from "../../state/numbers";
import type { BridgeData } from "../../state/server/bridge-routes";

/** An open MetaTrader position as its bridge or the server reports it. */
export interface MtPosition {
  /** The server may give a number; sent as text. Null: the row is shown, and nothing can be done to it. */
  ticket: string | number | null;
  symbol: string | null;
  type: string | null;
  volume: number | null;
  openPrice: number | null;
  currentPrice: number | null;
  sl: number | null;
  tp: number | null;
  profit: number | null;
  openTime: string | null;
  connectionId: string;
  broker: string | null;
}

export const ticketKey = (connectionId: string, ticket: string | number): string => `${connectionId}:${ticket}`;
export const quoteKey = (connectionId: string, symbol: string): string => `${connectionId}:${symbol}`;

/** Every position that the server knows. */
export function positionsOfBridgeData({ connections }: BridgeData): MtPosition[] {
  return (connections ?? []).flatMap((connection) => {
    const { connectionId, broker, positions } = connection ?? {};
    if (!connectionId) return [];
    return (positions ?? []).map((raw) => {
      const given = raw as Partial<MtPosition> & { stopLoss?: number; takeProfit?: number };
      return {
        ticket: given.ticket ?? null,
        symbol: given.symbol ?? null,
        type: given.type ?? null,
        volume: given.volume ?? null,
        openPrice: given.openPrice ?? null,
        currentPrice: given.currentPrice ?? null,
        sl: given.sl ?? given.stopLoss ?? null,
        tp: given.tp ?? given.takeProfit ?? null,
        profit: given.profit ?? null,
        openTime: given.openTime ?? null,
        connectionId,
        broker: broker ?? null,
      };
    });
  });
}

/** The list after a push of the local bridge, which knows only its own connection's positions. */
export function withPushedPositions(rows: readonly MtPosition[], event: BridgePositionsEvent): MtPosition[] {
  const { connection_id: id, positions } = event;
  const broker = rows.find(({ connectionId }) => connectionId === id)?.broker ?? null;
  const pushed = Array.isArray(positions) ? positions : [];
  return [
    ...rows.filter(({ connectionId }) => connectionId !== id),
    ...pushed.map((raw) => normalizeBridgePosition(raw, id, broker)),
  ];
}

export function normalizeBridgePosition(
  raw: Record<string, unknown> | null | undefined,
  connectionId: string,
  broker: string | null,
): MtPosition {
  const { ticket, symbol, type, volume, openPrice, currentPrice, sl, tp, profit, openTime } = raw ?? {};
  return {
    ticket: textOrNull(ticket),
    symbol: textOrNull(symbol),
    type: textOrNull(type),
    volume: finiteOrNull(volume),
    openPrice: finiteOrNull(openPrice),
    currentPrice: finiteOrNull(currentPrice),
    sl: finiteOrNull(sl),
    tp: finiteOrNull(tp),
    profit: finiteOrNull(profit),
    openTime: textOrNull(openTime),
    connectionId,
    broker,
  };
}

const textOrNull = (value: unknown): string | null => (typeof value === "string" ? value : null);
