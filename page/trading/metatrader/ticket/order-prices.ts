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
 * What a ticket knows of the market and the account. Orders are sized by exactly what stands here, and this is what the
 * panel shows. One record belongs to one account and one symbol: another of either starts with an empty one.
 */
export interface OrderPrices {
  /** Null before the first one, and once neither it nor the account has been heard of for a while. */
  quote: BidAsk | null;
  /** The last quotes that were shown, this one included, and since when. */
  lately: readonly { quote: BidAsk; since: number }[];
  /** Of the account, and so of all money in the ticket. */
  currency: string | null;
  balance: number | null;
  freeMargin: number | null;
  /** Margin of one lot. */
  marginLong: number | null;
  marginShort: number | null;
  /** Undefined until it is known whether anybody can tell it. */
  moveValue: PriceMoveValue | null | undefined;
}

export type OrderPricesStore = Store<OrderPrices>;

export const createOrderPrices = (quote: BidAsk | null = null): OrderPricesStore =>
  createStore<OrderPrices>(() => ({
    quote,
    lately: [],
    currency: null,
    balance: null,
    freeMargin: null,
    marginLong: null,
    marginShort: null,
    moveValue: undefined,
  }));

/** What the ticket calls money by: of another account than one in dollars "$" would be wrong. */
export const moneySign = ({ currency }: OrderPrices): string => (!currency || currency === "USD" ? "$" : currency);

/** A press that was on its way when the ticket became another one is meant for the one before: it must find none. */
export const NO_TICKET_MS = 300;
/** As many quotes as can be shown within that time, and the one before them. */
const SHOWN_LATELY = NO_TICKET_MS / BEAT_MS + 1;
/** Another view may have polled last, long ago. */
const POLLED_WITHIN_MS = 2 * BRIDGE_POLL_MS;

/** What the ticket was made of when somebody who presses now has read it. */
export const quoteAsRead = ({ quote, lately }: OrderPrices): BidAsk | null =>
  (lately.findLast(({ since }) => since <= awakeNow() - NO_TICKET_MS) ?? lately[0])?.quote ?? quote;

/** Keeps the record up to date until the answered function is called. */
export function followOrderPrices(
  store: OrderPricesStore,
  { connectionId, symbol, panelId }: { connectionId: string; symbol: string; panelId: string },
): () => void {
  let newest: BidAsk | null = null;
  let tickedAt: number | undefined;
  const view = new BeatView(() => {
    const { quote: last, lately } = store.getState();
    if (!newest || (last?.bid === newest.bid && last.ask === newest.ask)) return;
    const { bid, ask } = newest;
    const quote = { bid, ask };
    notePrices(connectionId, symbol, bid, ask);
    store.setState({
      quote,
      lately: [...lately, { quote, since: awakeNow() }].slice(-SHOWN_LATELY),
    });
  });
  let ready: ReturnType<typeof setTimeout> | undefined;
  /** Shows no price for a moment, then the newest. */
  const begin = () => {
    newest = null;
    clearTimeout(ready);
    ready = setTimeout(() => {
      ready = undefined;
      view.changed();
    }, NO_TICKET_MS);
  };
  begin();
  /** When the symbol or at least its account was last heard of. */
  let heardAt: number | undefined;
  /**
   * A quiet symbol's price holds while its account speaks. After a silence only a new one counts, whoever is the first to
   * speak again: an order that was pressed for by the old price must find none.
   */
  const endAfterSilence = (now: number) => {
    if (!store.getState().quote || isCurrent(heardAt, now)) return;
    store.setState({ quote: null, lately: [] });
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
      // After a sleep, or when no more ticks come, the last one is the older price.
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
