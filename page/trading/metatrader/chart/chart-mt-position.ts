import { isCurrent } from "../../../state/accounts/account-figures";
import { type AccountNews, openMtPositions } from "../../../state/accounts/account-news";
import { positiveOrNull } from "../../../state/numbers";

export interface ChartMtPosition {
  connectionId: string;
  /** Null if the position has no ticket. Such a position is drawn, but can't be changed. */
  brokerTicket: string | null;
  /** The broker's ticket, or else the position's index in the list. It is part of the keys of the position's lines. */
  ticket: string;
  entry: number | null;
  sl: number | null;
  tp: number | null;
  volume: number | null;
  /** Usually "buy" or "sell", but a broker may send other types. */
  side: string | null;
  /** Null if unknown, or if the account sends no data now, because the user must not act on an old profit. */
  profit: number | null;
  /** The profit at the stop-loss and at the take-profit. Null if no source reports it. */
  slProfit: number | null;
  tpProfit: number | null;
  currency: string | null;
}

export type PositionLevel = "sl" | "tp";

/** Returns the positions of exactly this symbol in all accounts. */
export const chartMtPositions = (news: Pick<AccountNews, "positions" | "now">, symbol: string): ChartMtPosition[] =>
  openMtPositions(news)
    .filter((position) => position.symbol === symbol)
    .map(({ connectionId, ticket, currency, ...position }, at) => ({
      connectionId,
      brokerTicket: ticket,
      ticket: ticket ?? String(at),
      entry: positiveOrNull(position.openPrice),
      sl: position.sl,
      tp: position.tp,
      volume: positiveOrNull(position.volume),
      side: position.type,
      profit: isCurrent(news.positions.get(connectionId)?.receivedAt, news.now) ? position.profit : null,
      slProfit: position.slProfit,
      tpProfit: position.tpProfit,
      currency: currency && /^[A-Z]{3}$/.test(currency) ? currency : null,
    }));

/** Returns the key of a stop's or target's line on the chart: "<connection>-<ticket>:<level>". */
export const positionLineId = ({ connectionId, ticket }: ChartMtPosition, level: PositionLevel): string =>
  `${connectionId}-${ticket}:${level}`;

/** Moves a stop or target. The reported profit was calculated for the old price, so it is removed. */
export const withMovedLevel = (position: ChartMtPosition, level: PositionLevel, price: number): ChartMtPosition =>
  level === "sl" ? { ...position, sl: price, slProfit: null } : { ...position, tp: price, tpProfit: null };

export function sameChartPositions(a: readonly ChartMtPosition[], b: readonly ChartMtPosition[]): boolean {
  return a.length === b.length && a.every((position, at) => isSamePosition(position, b[at] as ChartMtPosition));
}

/** Compares field by field without creating objects, because positions arrive several times a second. */
function isSamePosition(a: ChartMtPosition, b: ChartMtPosition): boolean {
  for (const field in a)
    if (!Object.is(a[field as keyof ChartMtPosition], b[field as keyof ChartMtPosition])) return false;
  return true;
}
