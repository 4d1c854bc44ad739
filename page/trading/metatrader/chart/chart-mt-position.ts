import { isCurrent } from "../../../state/accounts/account-figures";
import { type AccountNews, openMtPositions } from "../../../state/accounts/account-news";
import { positiveOrNull } from "../../../state/numbers";

/** One open MetaTrader position as the chart draws it. */
export interface ChartMtPosition {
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
  /** Null, too, while the account is silent: what it was worth then is nothing to act on. */
  profit: number | null;
  /** The money at the stop-loss and at the take-profit, as the bridge reports it. */
  slProfit: number | null;
  tpProfit: number | null;
  currency: string | null;
}

export type PositionLevel = "sl" | "tp";

/** Those of exactly this symbol, on every account. */
export const chartMtPositions = (news: Pick<AccountNews, "positions" | "now">, symbol: string): ChartMtPosition[] =>
  openMtPositions(news)
    .filter((position) => position.symbol === symbol)
    .map(({ connectionId, ticket, currency, ...position }, at) => ({
      connectionId,
      brokerTicket: ticket,
      ticket: ticket ?? String(at),
      entry: positiveOrNull(position.openPrice),
      sl: positiveOrNull(position.sl),
      tp: positiveOrNull(position.tp),
      volume: positiveOrNull(position.volume),
      side: position.type,
      profit: isCurrent(news.positions.get(connectionId)?.toldAt, news.now) ? position.profit : null,
      slProfit: position.slProfit,
      tpProfit: position.tpProfit,
      currency: currency && /^[A-Z]{3}$/.test(currency) ? currency : null,
    }));

/** "<connection>-<ticket>:<level>": the key of a level's line on the chart. */
export const positionLineId = ({ connectionId, ticket }: ChartMtPosition, level: PositionLevel): string =>
  `${connectionId}-${ticket}:${level}`;

/** The money reported for the old level says nothing about the new one. */
export const withMovedLevel = (position: ChartMtPosition, level: PositionLevel, price: number): ChartMtPosition =>
  level === "sl" ? { ...position, sl: price, slProfit: null } : { ...position, tp: price, tpProfit: null };

export function sameChartPositions(a: readonly ChartMtPosition[], b: readonly ChartMtPosition[]): boolean {
  return a.length === b.length && a.every((position, at) => isSamePosition(position, b[at] as ChartMtPosition));
}

/** Every account tells its positions several times a second. */
function isSamePosition(a: ChartMtPosition, b: ChartMtPosition): boolean {
  for (const field in a)
    if (!Object.is(a[field as keyof ChartMtPosition], b[field as keyof ChartMtPosition])) return false;
  return true;
}
