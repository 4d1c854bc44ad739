import { dealTime } from "../../state/accounts/account-clock";
import type { AccountNews } from "../../state/accounts/account-news";
import { finiteOrNull, textOrNull } from "../../state/numbers";
import type { MtDeal } from "../../state/types";

/** An entry that the broker has booked on the account: a trade, or for example a deposit. */
export interface BookedDeal {
  ticket: string;
  /** In Unix seconds. 0 if the time is unknown. */
  time: number;
  /** Empty if the deal isn't a trade, but for example a deposit. */
  symbol: string;
  /** 0 for a buy, 1 for a sell. Any other number means that the deal isn't a trade. */
  type: number;
  /** 0 if the deal opened a position, 1 if it closed one. */
  entry: number;
  volume: number;
  price: number;
  profit: number;
  swap: number;
  commission: number;
  fee: number;
}

/** Returns the account's deals, with their times converted to UTC. */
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

/** Returns the costs of a deal. They are usually negative, so add them to the profit. */
const costOf = ({ swap, commission, fee }: BookedDeal): number => swap + commission + fee;

export const netOf = (deal: BookedDeal): number => deal.profit + costOf(deal);

export const toCents = (amount: number): number => Math.round(amount * 100) / 100;

/** Returns the trading profit since the given time, rounded to cents. Of opening deals, only the costs count. */
export function sumDealProfitSince(deals: readonly BookedDeal[], sinceSeconds: number): number {
  const traded = deals.filter(({ time, type }) => time >= sinceSeconds && (type === 0 || type === 1));
  return toCents(traded.reduce((sum, deal) => sum + (deal.entry === 0 ? costOf(deal) : netOf(deal)), 0));
}

/** Returns a string that changes after every deal of the account, because the balance or the open lots change. */
export function dealMark({ summaries, positions }: Pick<AccountNews, "summaries" | "positions">, id: string): string {
  const lots = positions.get(id)?.rows.map(({ volume }) => volume) ?? [];
  return [summaries.get(id)?.balance, ...lots].join(" ");
}
