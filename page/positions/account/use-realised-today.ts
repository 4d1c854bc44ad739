import { useAccountNews } from "../../state/accounts/account-news";
import { loadHistoryDeals } from "../../state/accounts/closed-deals";
import { useAnswer } from "../../state/use-answer";
import { useToday } from "../../state/use-now";
import { dealMark, readDeals, sumDealProfitSince } from "../history/deals";

const READ_EVERY_MS = 60_000;
/** One day isn't enough, because the broker's day may begin at another time than the local day. */
const READ_DAYS = 2;

type Booked = ReadonlyMap<string, number>;

const NOTHING: Booked = new Map();

/** Returns the realised profit since local midnight, by account id. Accounts with incomplete data are left out. */
export function useRealisedToday(ids: readonly string[]): Booked {
  // `midnight` is part of the key below, so yesterday's profit disappears at once, even after the computer slept.
  const midnight = useToday();
  // Load again after each deal: a closed position has no open profit any more, but its realised profit must count.
  const marks = useAccountNews((news) => ids.map((id) => dealMark(news, id)).join());
  const ask = () => realisedSince(midnight, ids);
  const source = ids.length === 0 ? null : { everyMs: READ_EVERY_MS, holdsMs: 0, ask };
  return useAnswer(JSON.stringify({ ids, midnight }), source, marks).value ?? NOTHING;
}

/**
 * Returns the profit that each account has realised since `midnight`. Loads the deals of all accounts at the same time,
 * so that an account that doesn't answer doesn't delay the others.
 */
async function realisedSince(midnight: number, ids: readonly string[]): Promise<Booked> {
  const booked = new Map<string, number>();
  const read = async (id: string) => {
    const { rows, missing, error } = await loadHistoryDeals(id, READ_DAYS);
    if (error === null && missing.length === 0)
      booked.set(id, sumDealProfitSince(readDeals(id, rows), midnight / 1000));
  };
  await Promise.all(ids.map(read));
  return booked;
}
