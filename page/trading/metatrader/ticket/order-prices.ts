import { isCurrent, isPushHeld, isServed } from "../../../state/accounts/account-figures";
import { currentFigures, followAccounts } from "../../../state/accounts/account-news";
import { BRIDGE_POLL_MS, subscribeBridgeAnswers } from "../../../state/accounts/bridge-data";
import { addTickListener, requestTickSubscription } from "../../../state/accounts/bridge-pushes";
import { notePrices } from "../../../state/accounts/symbols/shown-decimals";
import { BEAT_MS, BeatView } from "../../../state/beat";
import { type BidAsk, normalizeTicks } from "../../../state/prices/ticks-normalize";
import { connectionsOf, idOfBridgeData } from "../../../state/server/bridge-routes";
import { createStore, type Store } from "../../../state/storage/create-store";
import { awakeNow, steadyNow, steadyTimeOf } from "../../../state/when";
import type { PriceMoveValue } from "../maths/price-move-value";

/**
 * What a ticket knows about the market and the account. The panel shows these values, and orders are calculated from
 * the same values. Another account or symbol starts with new, empty values.
 */
export interface OrderPrices {
  /** Null until the first price arrives, and again after the symbol and its account have sent nothing for a while. */
  quote: BidAsk | null;
  /** The last quotes that were shown, including `quote`, and since when each was shown. */
  recentQuotes: readonly { quote: BidAsk; since: number }[];
  /** The currency of the account, and so of all amounts in the ticket. */
  currency: string | null;
  balance: number | null;
  freeMargin: number | null;
  /** The margin for one lot. */
  marginLong: number | null;
  marginShort: number | null;
  /** Undefined until all sources were asked. Null if no source knows the value. */
  moveValue: PriceMoveValue | null | undefined;
}

export type OrderPricesStore = Store<OrderPrices>;

export const createOrderPrices = (quote: BidAsk | null = null): OrderPricesStore =>
  createStore<OrderPrices>(() => ({
    quote,
    recentQuotes: [],
    currency: null,
    balance: null,
    freeMargin: null,
    marginLong: null,
    marginShort: null,
    moveValue: undefined,
  }));

/** Returns the sign for amounts of money: "$" for dollars or an unknown currency, otherwise the currency's code. */
export const moneySign = ({ currency }: OrderPrices): string => (!currency || currency === "USD" ? "$" : currency);

/** No price is shown for this time after the account or symbol changed, so that a click under way sends nothing. */
export const NO_TICKET_MS = 300;
/** How many quotes to keep: all that can be shown within `NO_TICKET_MS`, and the one before them. */
const SHOWN_LATELY = NO_TICKET_MS / BEAT_MS + 1;
/** The server's prices are ignored if they were requested longer ago than this, for example by another view. */
const POLLED_WITHIN_MS = 2 * BRIDGE_POLL_MS;

/** Returns the quote that the user had read before the click. A newer quote was not visible long enough. */
export const quoteAsRead = ({ quote, recentQuotes }: OrderPrices): BidAsk | null =>
  (recentQuotes.findLast(({ since }) => since <= awakeNow() - NO_TICKET_MS) ?? recentQuotes[0])?.quote ?? quote;

/** Keeps the values up to date. Returns a function that ends this. */
export function followOrderPrices(
  store: OrderPricesStore,
  { connectionId, symbol, panelId }: { connectionId: string; symbol: string; panelId: string },
): () => void {
  let newest: BidAsk | null = null;
  let tickedAt: number | undefined;
  const view = new BeatView(() => {
    const { quote: last, recentQuotes } = store.getState();
    if (!newest || (last?.bid === newest.bid && last.ask === newest.ask)) return;
    const { bid, ask } = newest;
    const quote = { bid, ask };
    notePrices(connectionId, symbol, bid, ask);
    store.setState({
      quote,
      recentQuotes: [...recentQuotes, { quote, since: awakeNow() }].slice(-SHOWN_LATELY),
    });
  });
  let ready: ReturnType<typeof setTimeout> | undefined;
  /** Shows no price for a moment, then the newest one. */
  const begin = () => {
    newest = null;
    clearTimeout(ready);
    ready = setTimeout(() => {
      ready = undefined;
      view.changed();
    }, NO_TICKET_MS);
  };
  begin();
  /** When the symbol, or at least its account, last sent something. */
  let heardAt: number | undefined;
  /**
   * A quiet symbol keeps its price while its account sends other data. After a silence, only a new price counts, even
   * if other data arrives first. So a click on the old price sends no order.
   */
  const endAfterSilence = (now: number) => {
    if (!store.getState().quote || isCurrent(heardAt, now)) return;
    store.setState({ quote: null, recentQuotes: [] });
    begin();
  };
  const take = (quote: BidAsk) => {
    const now = steadyNow();
    endAfterSilence(now);
    newest = quote;
    heardAt = now;
    if (ready === undefined) view.changed();
  };
  const ends = [
    addTickListener((tick) => {
      if (tick.symbol !== symbol || tick.connection_id !== connectionId || !(tick.bid > 0 && tick.ask > 0)) return;
      tickedAt = steadyNow();
      take(tick);
    }),
    followAccounts((news) => {
      const figures = currentFigures(news, connectionId);
      const { balance = null, freeMargin = null } = figures ?? {};
      const currency = news.summaries.get(connectionId)?.currency ?? null;
      const last = store.getState();
      endAfterSilence(news.now);
      if (figures) heardAt = Math.max(heardAt ?? 0, news.figuresToldAt.get(connectionId) ?? 0);
      if (last.balance !== balance || last.freeMargin !== freeMargin || last.currency !== currency)
        store.setState({ balance, freeMargin, currency });
    }),
    subscribeBridgeAnswers((data, { updatedAt }) => {
      const now = steadyNow();
      // Use the server's price only if no tick came for some seconds, and if the answer is recent.
      if (isPushHeld(tickedAt, now) || now - steadyTimeOf(updatedAt) >= POLLED_WITHIN_MS) return;
      const entry = connectionsOf(data).find((each) => idOfBridgeData(each) === connectionId);
      const polled = entry && isServed(entry) && normalizeTicks(entry.ticks).get(symbol);
      if (polled) take(polled);
    }),
  ];
  void requestTickSubscription(connectionId, [symbol], "active", panelId);
  return () => {
    for (const end of ends) end();
    clearTimeout(ready);
    view.end();
    void requestTickSubscription(connectionId, [], "active", panelId);
  };
}
