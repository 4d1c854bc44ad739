import type { Tick } from "../../src/page-api/types";
import { isPushHeld, isServed } from "../state/accounts/account-figures";
import { subscribeBridgeAnswers } from "../state/accounts/bridge-data";
import { addTickListener, requestTickSubscription } from "../state/accounts/bridge-pushes";
import { BeatView } from "../state/beat";
import { followMarkets, marketRests } from "../state/price-freshness/market-rests";
import { fetchTick } from "../state/prices/tick-and-margin";
import { type BidAsk, normalizeTicks } from "../state/prices/ticks-normalize";
import { connectionsOf, idOfBridgeData } from "../state/server/bridge-routes";
import { steadyNow } from "../state/when";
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
  askedAt: number;
  isOld: boolean;
  rests: boolean;
  isWaiting: boolean;
}

const NEVER = Number.NEGATIVE_INFINITY;
const UNHEARD = { bid: 0, ask: 0, at: 0, askedAt: NEVER, isOld: false, rests: false, isWaiting: false };
/** A market may have moved and closed while the computer slept. */
const SILENT_MS = 600_000;
const LOOK_MS = 60_000;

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
    const watched = names.get(account.name) ?? { rows: [], ...UNHEARD };
    names.set(account.name, watched);
    watched.rows.push(symbol);
  }

  let waiting: Watched[] = [];
  const view = new BeatView(() => {
    const quotes = waiting.flatMap((watched) => {
      watched.isWaiting = false;
      const { bid, ask, at, isOld, rests } = watched;
      return watched.rows.map((symbol) => ({ symbol, bid, ask, source: "broker" as const, at, isOld, rests }));
    });
    waiting = [];
    take(quotes);
  });
  const show = (watched: Watched) => {
    if (watched.isWaiting) return;
    watched.isWaiting = true;
    waiting.push(watched);
    view.changed(SHOW_EVERY_MS);
  };
  /** The server tells the last prices again and again, through the whole weekend: only a change says that one is new. */
  const hear = (watched: Watched, { bid, ask }: BidAsk, isPushed: boolean) => {
    if (!isPushed && bid === watched.bid && ask === watched.ask) return;
    watched.isOld = !isPushed && watched.at === 0;
    watched.bid = bid;
    watched.ask = ask;
    watched.at = steadyNow();
    show(watched);
  };
  const stopListening = addTickListener((tick: Tick) => {
    const watched = accounts.get(tick.connection_id)?.get(tick.symbol);
    if (watched && tick.bid > 0 && tick.ask > 0) hear(watched, tick, tick.time !== null);
  });
  // A closed market pushes nothing for days, and what it did while the computer slept was heard by the server alone.
  const stopPolling = subscribeBridgeAnswers((data) => {
    const now = steadyNow();
    for (const entry of connectionsOf(data)) {
      const names = accounts.get(idOfBridgeData(entry) ?? "");
      if (!names || !isServed(entry)) continue;
      const prices = normalizeTicks(entry.ticks);
      for (const [name, watched] of names) {
        const price = prices.get(name);
        if (price && !isPushHeld(watched.at || undefined, now)) hear(watched, price, false);
      }
    }
  });
  const judge = () => {
    for (const [id, names] of accounts) {
      for (const [name, watched] of names) {
        const rests = marketRests(id, name);
        if (rests === watched.rests) continue;
        watched.rests = rests;
        if (watched.at > 0) show(watched);
      }
    }
  };
  const stopJudging = followMarkets(judge);
  judge();
  /**
   * The server doesn't know the prices of all symbols, and a closed market tells none by itself. One after the other: an
   * order must not wait behind a long list of them.
   */
  const askSilent = async (id: string, names: ReadonlyMap<string, Watched>) => {
    for (const [name, watched] of names) {
      const { at } = watched;
      if (!accounts.has(id) || steadyNow() - Math.max(at || NEVER, watched.askedAt) < SILENT_MS) continue;
      watched.askedAt = steadyNow();
      const last = await fetchTick(id, name);
      if (!last || !accounts.has(id) || watched.at !== at) continue;
      hear(watched, last, false);
      // Nobody says of when it is.
      watched.isOld = true;
    }
  };
  const look = () => {
    for (const [id, names] of accounts) void askSilent(id, names);
  };
  for (const [id, names] of accounts) void requestTickSubscription(id, [...names.keys()], "watch", subscriber);
  look();
  const looking = setInterval(look, LOOK_MS);
  return () => {
    clearInterval(looking);
    stopListening();
    stopPolling();
    stopJudging();
    view.end();
    for (const id of accounts.keys()) void requestTickSubscription(id, [], "watch", subscriber);
    accounts.clear();
  };
}
