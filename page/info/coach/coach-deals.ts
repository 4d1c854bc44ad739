import { netOf, readDeal, toCents } from "../../positions/history/deals";
import type { MtDeal } from "../../state/types";

export interface CoachDeal {
  time: number;
  symbol: string;
  side: "buy" | "sell";
  entry: "in" | "out";
  volume: number;
  price: number;
  /** After all costs. */
  profit: number;
}

export interface ReviewStats {
  tradeCount: number;
  totalPL: number;
  /** In whole percent. */
  winRate: number;
}

const MAX_DEALS = 60;

/** The last deals that bought or sold, the oldest first. */
export const coachDealRows = (deals: readonly MtDeal[]): CoachDeal[] =>
  deals
    .map(readDeal)
    .filter(({ type }) => type === 0 || type === 1)
    .sort((first, second) => first.time - second.time)
    .slice(-MAX_DEALS)
    .map((deal) => ({
      time: deal.time,
      symbol: deal.symbol,
      side: deal.type === 0 ? "buy" : "sell",
      entry: deal.entry === 0 ? "in" : "out",
      volume: deal.volume,
      price: deal.price,
      profit: netOf(deal),
    }));

export function reviewStats(deals: readonly CoachDeal[]): ReviewStats {
  const closed = deals.filter(({ entry }) => entry === "out");
  const won = closed.filter(({ profit }) => profit > 0);
  return {
    tradeCount: closed.length,
    // Dust below zero would be shown as "-0.00".
    totalPL: toCents(closed.reduce((sum, { profit }) => sum + profit, 0)) || 0,
    winRate: closed.length > 0 ? Math.round((won.length / closed.length) * 100) : 0,
  };
}
