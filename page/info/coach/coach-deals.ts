import { netOf, readDeals } from "../../positions/history/deals";
import { type PartialList, sumOf } from "../../state/partial-list";
import type { MtDeal } from "../../state/types";

export interface CoachDeal {
  time: number;
  symbol: string;
  side: "buy" | "sell";
  entry: "in" | "out";
  volume: number;
  price: number;
  /** The profit after all costs. */
  profit: number;
}

export interface ReviewStats {
  tradeCount: number;
  /** The number of closed trades that the coach has judged. Only the newest trades are sent to the coach. */
  judged: number;
  totalPL: number;
  /** The share of profitable trades, in percent. */
  winRate: number;
  missing: readonly string[];
}

const MOST_SENT = 60;

/**
 * Returns only purchases and sales, oldest first. An account's history also contains deposits, for example. `deals`
 * must have the newest deal first.
 */
export const coachDealRows = (connectionId: string, deals: readonly MtDeal[]): CoachDeal[] =>
  readDeals(connectionId, deals)
    .filter(({ type }) => type === 0 || type === 1)
    .reverse()
    .map((deal) => ({
      time: deal.time,
      symbol: deal.symbol,
      side: deal.type === 0 ? "buy" : "sell",
      entry: deal.entry === 0 ? "in" : "out",
      volume: deal.volume,
      price: deal.price,
      profit: netOf(deal),
    }));

/** Returns only the newest `MOST_SENT` deals, because the coach doesn't accept a longer list. */
export const sentDeals = (deals: readonly CoachDeal[]): readonly CoachDeal[] => deals.slice(-MOST_SENT);

const closedOf = (deals: readonly CoachDeal[]) => deals.filter(({ entry }) => entry === "out");

export function reviewStats(deals: PartialList<CoachDeal>): ReviewStats {
  const closed = closedOf(deals.rows);
  const won = closed.filter(({ profit }) => profit > 0);
  const { sum, missing } = sumOf(
    { ...deals, rows: closed },
    ({ profit }) => profit,
    ({ symbol }) => symbol,
  );
  return {
    tradeCount: closed.length,
    judged: closedOf(sentDeals(deals.rows)).length,
    totalPL: sum ?? 0,
    winRate: closed.length > 0 ? Math.round((won.length / closed.length) * 100) : 0,
    missing,
  };
}
