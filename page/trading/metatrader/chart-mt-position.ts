import { shallow } from "zustand/shallow";
import { finiteOrNull, positiveOrNull } from "../../state/numbers";
import type { BridgeData } from "../../state/server/bridge-routes";

/** One open MetaTrader position as the chart draws it. */
export interface ChartMtPosition {
  /** Empty when the bridge data names none. */
  connectionId: string;
  /** Null when the position carries none: it is drawn, and can't be changed. */
  brokerTicket: string | null;
  /** The broker's ticket, else the position's place in the list: the key of its lines. */
  ticket: string;
  entry: number | null;
  sl: number | null;
  tp: number | null;
  volume: number | null;
  /** "buy" or "sell" for MetaTrader. */
  side: string | null;
  profit: number | null;
  /** The money at the stop-loss and at the take-profit, as the bridge reports it. */
  slProfit: number | null;
  tpProfit: number | null;
  currency: string | null;
}

export type PositionLevel = "sl" | "tp";

/** The open positions of exactly this symbol, on every account of the bridge data. */
export function chartMtPositions({ connections }: BridgeData, symbol: string): ChartMtPosition[] {
  const found: ChartMtPosition[] = [];
  for (const connection of connections ?? []) {
    const currency = connection?.account?.currency ?? connection?.currency;
    for (const raw of connection?.positions ?? []) {
      if (raw?.symbol !== symbol) continue;
      const brokerTicket = String(raw.ticket ?? "") || null;
      found.push({
        connectionId: connection.connectionId ?? "",
        brokerTicket,
        ticket: brokerTicket ?? String(found.length),
        entry: positiveOrNull(raw.openPrice),
        sl: positiveOrNull(raw.sl),
        tp: positiveOrNull(raw.tp),
        volume: positiveOrNull(raw.volume),
        side: typeof raw.type === "string" ? raw.type : null,
        profit: finiteOrNull(raw.profit),
        slProfit: finiteOrNull(raw.slProfit),
        tpProfit: finiteOrNull(raw.tpProfit),
        currency: currency && /^[A-Z]{3}$/.test(currency) ? currency : null,
      });
    }
  }
  return found;
}

/** "<connection>-<ticket>:<level>": the key of a level's line on the chart. */
export const positionLineId = ({ connectionId, ticket }: ChartMtPosition, level: PositionLevel): string =>
  `${connectionId}-${ticket}:${level}`;

/** The money reported for the old level says nothing about the new one. */
export const withMovedLevel = (position: ChartMtPosition, level: PositionLevel, price: number): ChartMtPosition =>
  level === "sl" ? { ...position, sl: price, slProfit: null } : { ...position, tp: price, tpProfit: null };

export function sameChartPositions(a: readonly ChartMtPosition[], b: readonly ChartMtPosition[]): boolean {
  return a.length === b.length && a.every((position, at) => shallow(position, b[at]));
}

export interface StopOutInputs {
  side: string | null;
  entry: number | null;
  current: number | null;
  profit: number | null;
  equity: number | null;
  margin: number | null;
  /** The margin level at which the broker closes positions, as a fraction. */
  stopOutLevel?: number;
}

/** A smaller move tells nothing about the position's money per unit of price. */
export const STOP_OUT_MIN_MOVE = 0.0002;

/** The price at which the broker would close the account, as if this one position alone moved its equity. */
export function estimateStopOutPrice(inputs: StopOutInputs): number | null {
  const { side, entry, current, profit, equity, margin, stopOutLevel = 0.5 } = inputs;
  const usable = [entry, current, margin, stopOutLevel].every((value) => positiveOrNull(value) !== null);
  if (!usable || finiteOrNull(profit) === null || finiteOrNull(equity) === null) return null;
  const [from, now, money, capital] = [entry, current, profit, equity] as [number, number, number, number];
  const stopEquity = stopOutLevel * (margin as number);
  const move = now - from;
  if (capital <= stopEquity || Math.abs(move) / now < STOP_OUT_MIN_MOVE) return null;
  const perUnit = money / move;
  const fits = side === "buy" ? perUnit > 0 : side === "sell" && perUnit < 0;
  return fits ? positiveOrNull(now + (stopEquity - capital) / perUnit) : null;
}
