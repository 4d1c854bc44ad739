import { useEffect, useState } from "react";
import { useAccountNews } from "../../state/accounts/account-news";
import { loadHistoryDeals } from "../../state/accounts/closed-deals";
import { type BookedDeal, dealMark, readDeal } from "./deals";

interface ReadDeals {
  of: string;
  deals: readonly BookedDeal[];
  truncated: boolean;
  error: string | null;
}

export interface AccountDeals extends Omit<ReadDeals, "of"> {
  loading: boolean;
  refresh(): void;
}

const NOTHING = { deals: [], truncated: false, error: null };

/** The trades of one account, read anew after each deal. */
export function useDeals(connectionId: string | null): AccountDeals {
  const [read, setRead] = useState<ReadDeals | null>(null);
  const [loading, setLoading] = useState(true);
  const [refreshes, setRefreshes] = useState(0);
  const mark = useAccountNews((news) => (connectionId === null ? "" : dealMark(news, connectionId)));
  useEffect(() => {
    if (connectionId === null) return;
    let isWanted = true;
    setLoading(true);
    void loadHistoryDeals(connectionId).then(({ deals, truncated, error }) => {
      if (!isWanted) return;
      const traded = deals.map(readDeal).filter(({ symbol }) => symbol !== "");
      setRead({ of: connectionId, deals: traded, truncated, error });
      setLoading(false);
    });
    return () => {
      isWanted = false;
    };
  }, [connectionId, mark, refreshes]);
  // The deals of another account must not stand under this one's name.
  const { deals, truncated, error } = read?.of === connectionId ? read : NOTHING;
  return { deals, truncated, error, loading, refresh: () => setRefreshes((count) => count + 1) };
}
