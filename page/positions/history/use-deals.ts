import { useEffect, useState } from "react";
import { useAccountNews } from "../../state/accounts/account-news";
import { loadHistoryDeals } from "../../state/accounts/closed-deals";
import { errorText } from "../../state/error-text";
import { startPoll } from "../../state/poll";
import type { Told } from "../../state/told";
import { type BookedDeal, dealMark, readDeal } from "./deals";

interface ReadDeals extends Told<BookedDeal> {
  of: string;
  error: string | null;
}

export interface AccountDeals extends Omit<ReadDeals, "of"> {
  loading: boolean;
  refresh(): void;
}

const NOTHING = { rows: [], missing: [], error: null };
/** After a failure, ever longer: an account that is just starting tells soon, and one elsewhere never does. */
const AGAIN_MS = 2500;
const SLOWEST_MS = 5 * 60_000;

/** The trades of one account, read anew after each deal. */
export function useDeals(connectionId: string | null): AccountDeals {
  const [read, setRead] = useState<ReadDeals | null>(null);
  const [loading, setLoading] = useState(true);
  const [refreshes, setRefreshes] = useState(0);
  const mark = useAccountNews((news) => (connectionId === null ? "" : dealMark(news, connectionId)));
  useEffect(() => {
    if (connectionId === null) return;
    const show = (next: Omit<ReadDeals, "of">) => {
      setRead({ of: connectionId, ...next });
      setLoading(false);
    };
    const poll = startPoll({
      everyMs: AGAIN_MS,
      slowestMs: SLOWEST_MS,
      worksOffline: true,
      ask: async () => {
        setLoading(true);
        const answer = await loadHistoryDeals(connectionId);
        if (answer.error !== null) throw new Error(answer.error);
        return answer;
      },
      take: ({ rows, missing }) => {
        poll.end();
        show({ rows: rows.map(readDeal).filter(({ symbol }) => symbol !== ""), missing, error: null });
      },
      failed: (error) => show({ ...NOTHING, error: errorText(error) }),
    });
    return poll.end;
  }, [connectionId, mark, refreshes]);
  // The deals of another account must not stand under this one's name.
  const { rows, missing, error } = read?.of === connectionId ? read : NOTHING;
  return { rows, missing, error, loading, refresh: () => setRefreshes((count) => count + 1) };
}
