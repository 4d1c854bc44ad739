import { dealTime } from "../../state/accounts/account-clock";
import type { AccountNews } from "../../state/accounts/account-news";
import { finiteOrNull, textOrNull } from "../../state/numbers";
import type { MtDeal } from "../../state/types";

/** A deal as its account's broker booked it. */
export interface BookedDeal {
  ticket: string;
  /** Unix seconds; 0 when it isn't known. */
  time: number;
  /** Empty for what is no trade, such as a deposit. */
  symbol: string;
  /** 0 buys, 1 sells; others move money. */
  type: number;
  /** 0 opens, 1 closes. */
  entry: number;
  volume: number;
  price: number;
  profit: number;
  swap: number;
  commission: number;
  fee: number;
}

/** What an account has told of its deals, with their time by UTC. */
export const readDeals = (connectionId: string, deals: readonly MtDeal[]): BookedDeal[] =>
  deals.map(readDeal).map((deal) => ({ ...deal, time: dealTime(connectionId, deal.time) }));

export function readDeal(deal: MtDeal): BookedDeal {
  const number = (field: string, otherwise = 0) => finiteOrNull(deal[field]) ?? otherwise;
  return {
    ticket: String(deal.ticket ?? ""),
    time: number("time"),
    symbol: textOrNull(deal.symbol) ?? "",
    type: number("type", -1),
    entry: number("entry", -1),
    volume: number("volume"),
    price: number("price"),
    profit: number("profit"),
    swap: number("swap"),
    commission: number("commission"),
    fee: number("fee"),
  };
}

/** What it cost to hold and to trade. */
const costOf = ({ swap, commission, fee }: BookedDeal): number => swap + commission + fee;

export const netOf = (deal: BookedDeal): number => deal.profit + costOf(deal);

export const toCents = (amount: number): number => Math.round(amount * 100) / 100;

/** What trading has brought since then, in whole cents. An opening deal has only costs yet. */
export function sumDealProfitSince(deals: readonly BookedDeal[], sinceSeconds: number): number {
  const traded = deals.filter(({ time, type }) => time >= sinceSeconds && (type === 0 || type === 1));
  return toCents(traded.reduce((sum, deal) => sum + (deal.entry === 0 ? costOf(deal) : netOf(deal)), 0));
}

/** Another text after every deal of the account: its balance moves, or the lots that it holds. */
export function dealMark({ summaries, positions }: Pick<AccountNews, "summaries" | "positions">, id: string): string {
  const lots = positions.get(id)?.rows.map(({ volume }) => volume) ?? [];
  return [summaries.get(id)?.balance, ...lots].join(" ");
}
