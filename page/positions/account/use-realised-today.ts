import { useAccountNews } from "../../state/accounts/account-news";
import { loadHistoryDeals } from "../../state/accounts/closed-deals";
import { useAnswer } from "../../state/use-answer";
import { useToday } from "../../state/use-now";
import { dealMark, readDeals, sumDealProfitSince } from "../history/deals";

const READ_EVERY_MS = 60_000;
/** Since local midnight, which a broker's day may begin before. */
const READ_DAYS = 2;

type Booked = ReadonlyMap<string, number>;

const NOTHING: Booked = new Map();

/** What each of these accounts has booked since midnight, by its id; none for one that doesn't tell. */
export function useRealisedToday(ids: readonly string[]): Booked {
  // Yesterday's sum is none of today: after a night's sleep it would stand there until the next poll.
  const midnight = useToday();
  // What has just been closed is no longer open profit: until it is read as booked, it would be missing.
  const marks = useAccountNews((news) => ids.map((id) => dealMark(news, id)).join());
  const ask = () => realisedSince(midnight, ids);
  const source = ids.length === 0 ? null : { everyMs: READ_EVERY_MS, holdsMs: 0, ask };
  return useAnswer(JSON.stringify({ ids, midnight }), source, marks).value ?? NOTHING;
}

/** All at once: silent accounts, one after the other, would outlast the question, and nobody's sum would be known. */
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
