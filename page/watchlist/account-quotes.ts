import type { Tick } from "../../src/page-api/types";
import { BeatView } from "../state/beat";
import { addTickListener, requestTickSubscription } from "../state/prices/bridge-pushes";
import { steadyNow } from "../state/steady-clock";
import type { RowQuote } from "./row-figures";
import type { WatchRow } from "./watch-rows";

/** Nobody reads faster, and without a graphics card each showing is a painting of the window. */
const SHOW_EVERY_MS = 250;

/** The last price of one of an account's symbols. */
interface Watched {
  /** The rows that show it: an account may know two favourites by one name. */
  rows: string[];
  bid: number;
  ask: number;
  at: number;
  isOld: boolean;
  isWaiting: boolean;
}

/** Prices of rows with a MetaTrader account, together at most four times a second. Answers how to stop. */
export function followAccountQuotes(
  subscriber: string,
  rows: readonly WatchRow[],
  take: (quotes: RowQuote[]) => void,
): () => void {
  const accounts = new Map<string, Map<string, Watched>>();
  for (const { symbol, account } of rows) {
    if (!account) continue;
    const names = accounts.get(account.connectionId) ?? new Map<string, Watched>();
    accounts.set(account.connectionId, names);
    const watched = names.get(account.name) ?? { rows: [], bid: 0, ask: 0, at: 0, isOld: false, isWaiting: false };
    names.set(account.name, watched);
    watched.rows.push(symbol);
  }

  let waiting: Watched[] = [];
  const view = new BeatView(() => {
    const quotes = waiting.flatMap((watched) => {
      watched.isWaiting = false;
      const { bid, ask, at, isOld } = watched;
      return watched.rows.map((symbol) => ({ symbol, bid, ask, source: "broker" as const, at, isOld }));
    });
    waiting = [];
    take(quotes);
  });
  const stopListening = addTickListener(({ connection_id, symbol, bid, ask, time }: Tick) => {
    const watched = accounts.get(connection_id)?.get(symbol);
    if (!watched || !(bid > 0) || !(ask > 0)) return;
    // The server tells the last prices again and again, through the whole weekend: only a change says that one is new.
    if (time === null) {
      if (bid === watched.bid && ask === watched.ask) return;
      watched.isOld = watched.at === 0;
    }
    watched.bid = bid;
    watched.ask = ask;
    watched.at = steadyNow();
    if (watched.isWaiting) return;
    watched.isWaiting = true;
    waiting.push(watched);
    view.changed(SHOW_EVERY_MS);
  });
  for (const [id, names] of accounts) void requestTickSubscription(id, [...names.keys()], "watch", subscriber);
  return () => {
    stopListening();
    view.end();
    for (const id of accounts.keys()) void requestTickSubscription(id, [], "watch", subscriber);
  };
}
