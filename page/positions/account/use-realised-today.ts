import { useEffect, useState } from "react";
import { useAccountNews } from "../../state/accounts/account-news";
import { loadHistoryDeals } from "../../state/accounts/closed-deals";
import { startPoll } from "../../state/poll";
import { dealMark, readDeal, sumDealProfitSince, toCents } from "../history/deals";

const READ_EVERY_MS = 60_000;
/** Since local midnight, which a broker's day may begin before. */
const READ_DAYS = 2;

/** What these MetaTrader accounts have booked since midnight; null as long as one of them doesn't tell. */
export function useRealisedToday(ids: readonly string[]): number | null {
  // Yesterday's sum is none of today: after a night's sleep it would stand there until the next poll.
  const midnight = new Date().setHours(0, 0, 0, 0);
  const of = JSON.stringify({ ids, midnight });
  const [read, setRead] = useState<{ of: string; amount: number | null }>();
  // What has just been closed is no longer open profit: until it is read as booked, it would be missing.
  const marks = useAccountNews((news) => ids.map((id) => dealMark(news, id)).join());
  useEffect(() => {
    const asked = JSON.parse(of) as { ids: string[]; midnight: number };
    if (asked.ids.length === 0) return;
    const poll = startPoll({
      everyMs: READ_EVERY_MS,
      worksOffline: true,
      ask: () => realisedSince(asked.midnight, asked.ids),
      take: (amount) => setRead({ of, amount }),
      failed: () => setRead({ of, amount: null }),
    });
    return poll.end;
  }, [of, marks]);
  return read?.of === of ? read.amount : null;
}

async function realisedSince(midnight: number, ids: readonly string[]): Promise<number> {
  let sum = 0;
  for (const id of ids) {
    const { rows, missing, error } = await loadHistoryDeals(id, READ_DAYS);
    if (error !== null || missing.length > 0) throw new Error(error ?? "some deals are missing");
    sum += sumDealProfitSince(rows.map(readDeal), midnight / 1000);
  }
  return toCents(sum);
}
