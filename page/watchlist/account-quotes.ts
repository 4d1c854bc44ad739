import type { Tick } from "../../src/page-api/types";
import { isPushHeld, isServed } from "../state/accounts/account-figures";
import { subscribeBridgeAnswers } from "../state/accounts/bridge-data";
import { addTickListener, requestTickSubscription } from "../state/accounts/bridge-pushes";
import { BeatView } from "../state/beat";
import { followMarkets, isMarketClosed } from "../state/price-freshness/market-rests";
import { fetchTick } from "../state/prices/tick-and-margin";
import { type BidAsk, normalizeTicks } from "../state/prices/ticks-normalize";
import { connectionsOf, idOfBridgeData } from "../state/server/bridge-routes";
import { steadyNow } from "../state/when";
import type { RowQuote } from "./row-figures";
import type { WatchRow } from "./watch-rows";

/**
 * The minimum time between two updates of the prices. Users can't read faster changes, and without a graphics card,
 * each update of the window takes much computing time.
 */
const SHOW_EVERY_MS = 250;

/** A symbol of an account, and its last price. */
interface Watched {
  /** The rows that show this price. Two favourites can be the same symbol at the account, so there may be several. */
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
/**
 * If no new price has come for this long, request the last price, because the market may have moved and then closed
 * while the computer slept.
 */
const SILENT_MS = 600_000;
const LOOK_MS = 60_000;

/**
 * Calls `take` with the prices of rows that have a MetaTrader account, at most four times a second. Returns a function
 * that ends the subscription.
 */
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
  /**
   * The server repeats the last prices, even for a whole weekend. So a price from the server is new only if it has
   * changed.
   */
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
  // Also use the server's answers: a closed market pushes no prices for days, and while the computer slept, only the
  // server received prices.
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
        const rests = isMarketClosed(id, name);
        if (rests === watched.rests) continue;
        watched.rests = rests;
        if (watched.at > 0) show(watched);
      }
    }
  };
  const stopJudging = followMarkets(judge);
  judge();
  /**
   * Loads the last price of symbols without a recent one, because the server doesn't know the prices of all symbols,
   * and a closed market pushes none. Loads one price at a time, so that an order doesn't wait behind many requests.
   */
  const askSilent = async (id: string, names: ReadonlyMap<string, Watched>) => {
    for (const [name, watched] of names) {
      const { at } = watched;
      if (!accounts.has(id) || steadyNow() - Math.max(at || NEVER, watched.askedAt) < SILENT_MS) continue;
      watched.askedAt = steadyNow();
      const last = await fetchTick(id, name);
      if (!last || !accounts.has(id) || watched.at !== at) continue;
      hear(watched, last, false);
      // The time of this price is unknown, so mark the price as old.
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
