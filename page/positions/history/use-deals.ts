import { useAccountNews } from "../../state/accounts/account-news";
import { loadHistoryDeals } from "../../state/accounts/closed-deals";
import { errorText } from "../../state/error-text";
import type { PartialList } from "../../state/partial-list";
import { useAnswer } from "../../state/use-answer";
import { useToday } from "../../state/use-now";
import { type BookedDeal, dealMark, readDeals } from "./deals";

export interface AccountDeals extends PartialList<BookedDeal> {
  error: string | null;
  loading: boolean;
  refresh(): void;
}

export const DEALS_DAYS = 30;
const NOTHING: PartialList<BookedDeal> = { rows: [], missing: [] };

/** Returns the account's deals of the last `DEALS_DAYS` days. Loads them again after each new deal, and at midnight. */
export function useDeals(connectionId: string | null): AccountDeals {
  const mark = useAccountNews((news) => (connectionId === null ? "" : dealMark(news, connectionId)));
  const ask = async (): Promise<PartialList<BookedDeal>> => {
    const { rows, missing, error } = await loadHistoryDeals(connectionId ?? "", DEALS_DAYS);
    if (error !== null) throw new Error(error);
    return { rows: readDeals(connectionId ?? "", rows).filter(({ symbol }) => symbol !== ""), missing };
  };
  const source = connectionId === null ? null : { ask, holdsMs: 0 };
  const { value, fault, isAsking, again } = useAnswer(connectionId ?? "", source, mark, useToday());
  return { ...(value ?? NOTHING), error: fault === null ? null : errorText(fault), loading: isAsking, refresh: again };
}
