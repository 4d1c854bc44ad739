import { isCurrent, isPushHeld, isServed } from "../../../state/accounts/account-figures";
import { currentFigures, followAccounts } from "../../../state/accounts/account-news";
import { BRIDGE_POLL_MS, subscribeBridgeAnswers } from "../../../state/accounts/bridge-data";
import { addTickListener, requestTickSubscription } from "../../../state/accounts/bridge-pushes";
import { notePrices } from "../../../state/accounts/symbols/shown-decimals";
import { BEAT_MS, BeatView } from "../../../state/beat";
import { followMarkets, isMarketClosed } from "../../../state/price-freshness/market-rests";
import { FRESHNESS_MAX_AGE_MS } from "../../../state/price-freshness/price-freshness";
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
  /**
   * Null until the first price arrives. Null again if neither a price nor the account's balance has arrived for some
   * seconds, and from the opening of the market until its first price.
   */
  quote: BidAsk | null;
  /** The last quotes that were shown, including `quote`, and since when each was shown. */
  recentQuotes: readonly { quote: BidAsk; since: number }[];
  /** The currency of the account, and so of all amounts in the ticket. */
  currency: string | null;
  balance: number | null;
  freeMargin: number | null;
  /** The margin for one lot, in the account's currency. Null if unknown. */
  marginLong: number | null;
  marginShort: number | null;
  /**
   * How much one lot wins or loses when the price moves by 1.0. Undefined while the value is being looked for, and null
   * if no source knows it.
   */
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

/**
 * After a change of the account or symbol, no price is shown for this time. So a click that was meant for the previous
 * ticket sends no order.
 */
export const NO_TICKET_MS = 300;
/** How many quotes to keep, so that the quote that was shown `NO_TICKET_MS` ago is still known (see `quoteAsRead`). */
const SHOWN_LATELY = NO_TICKET_MS / BEAT_MS + 1;
/** Prices in server answers older than this aren't used. A new ticket first gets the last answer, which may be old. */
const POLLED_WITHIN_MS = 2 * BRIDGE_POLL_MS;

/** Returns the newest quote that was visible long enough for the user to read it before the click. */
export const quoteAsRead = ({ quote, recentQuotes }: OrderPrices): BidAsk | null =>
  (recentQuotes.findLast(({ since }) => since <= awakeNow() - NO_TICKET_MS) ?? recentQuotes[0])?.quote ?? quote;

/** Keeps the price and the account's figures in `store` up to date. Returns a function that ends this. */
export function followOrderPrices(
  store: OrderPricesStore,
  { connectionId, symbol, panelId }: { connectionId: string; symbol: string; panelId: string },
): () => void {
  let newest: BidAsk | null = null;
  let tickedAt: number | undefined;
  const isMarketOpen = () => !isMarketClosed(connectionId, symbol);
  /** When the price last changed, and when the market was last closed. */
  let changedAt = Number.NEGATIVE_INFINITY;
  let closedAt = Number.NEGATIVE_INFINITY;
  /**
   * Returns true from the opening of the market until its first new price. The price from before the close can be far
   * from the new one, so it must not be shown. The server reports the opening some seconds late, so the new price can
   * arrive before this report.
   */
  const isFromLastSession = () => changedAt < closedAt - FRESHNESS_MAX_AGE_MS && isMarketOpen();
  const view = new BeatView(() => {
    const { quote: last, recentQuotes } = store.getState();
    if (!newest || isFromLastSession() || (last?.bid === newest.bid && last.ask === newest.ask)) return;
    const { bid, ask } = newest;
    const quote = { bid, ask };
    notePrices(connectionId, symbol, bid, ask);
    store.setState({
      quote,
      recentQuotes: [...recentQuotes, { quote, since: awakeNow() }].slice(-SHOWN_LATELY),
    });
  });
  let ready: ReturnType<typeof setTimeout> | undefined;
  /**
   * Call when the ticket is new, or to remove its old price. Shows no price for `NO_TICKET_MS`, because a click in this
   * time may still be meant for the price that was shown before. Then shows the newest price.
   */
  const begin = () => {
    if (store.getState().quote) store.setState({ quote: null, recentQuotes: [] });
    clearTimeout(ready);
    ready = setTimeout(() => {
      ready = undefined;
      view.changed();
    }, NO_TICKET_MS);
  };
  begin();
  /** When the last price of the symbol or the last figures of its account arrived. */
  let heardAt: number | undefined;
  /** Removes the price if neither a price nor the account's figures have arrived for a while. */
  const endAfterSilence = (now: number) => {
    if (!store.getState().quote || isCurrent(heardAt, now)) return;
    newest = null;
    begin();
  };
  const show = () => {
    if (ready === undefined) view.changed();
  };
  let heard: BidAsk | null = null;
  const take = (quote: BidAsk, isPushed: boolean) => {
    const now = steadyNow();
    endAfterSilence(now);
    // The server repeats the last price all the time, and MetaTrader repeats it when it connects again. But while the
    // market is open, a price from the bridge program is new, even if it is the same as before.
    const hasChanged = heard !== null && (quote.bid !== heard.bid || quote.ask !== heard.ask);
    if (hasChanged || (isPushed && isMarketOpen())) changedAt = now;
    heard = quote;
    newest = quote;
    heardAt = now;
    show();
  };
  const ends = [
    addTickListener((tick) => {
      if (tick.symbol !== symbol || tick.connection_id !== connectionId || !(tick.bid > 0 && tick.ask > 0)) return;
      tickedAt = steadyNow();
      take(tick, tick.time !== null);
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
      if (polled) take(polled, false);
    }),
    followMarkets(() => {
      if (!isMarketOpen()) closedAt = steadyNow();
      if (!store.getState().quote) show();
      else if (isFromLastSession()) begin();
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
