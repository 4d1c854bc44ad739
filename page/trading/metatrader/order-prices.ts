import { BRIDGE_POLL_MS, subscribeBridgeData } from "../../state/accounts/bridge-data";
import { decimalsOf, finiteOrNull } from "../../state/numbers";
import { addTickListener, requestTickSubscription } from "../../state/prices/bridge-pushes";
import { type BidAsk, normalizeTicks } from "../../state/prices/ticks-normalize";
import { createStore, type Store } from "../../state/storage/create-store";

/**
 * What a ticket knows of the market and the account. Orders are sized by exactly what stands here, and this is what the
 * panel shows. One record belongs to one account and one symbol: another of either starts with an empty one.
 */
export interface OrderPrices {
  quote: BidAsk | null;
  /** The most decimals that any price had so far. */
  decimals: number;
  balance: number | null;
  freeMargin: number | null;
  /** Margin of one lot. */
  marginLong: number | null;
  marginShort: number | null;
}

export type OrderPricesStore = Store<OrderPrices>;

export const createOrderPrices = (quote: BidAsk | null = null): OrderPricesStore =>
  createStore<OrderPrices>(() => ({
    quote,
    decimals: 0,
    balance: null,
    freeMargin: null,
    marginLong: null,
    marginShort: null,
  }));

const SHOWN_EVERY_MS = 100;
/** A press that was on its way when account or symbol changed is meant for the ticket before: it must find no price. */
const FIRST_AFTER_MS = 300;
/** Another view may have polled last, long ago. */
const POLLED_WITHIN_MS = 2 * BRIDGE_POLL_MS;

/** The polled price is late by a moment; a tick older than this is later still: the computer slept, or no more come. */
const TICK_LEADS_MS = 10_000;

/** Keeps the record up to date until the answered function is called. */
export function followOrderPrices(
  store: OrderPricesStore,
  { connectionId, symbol, panelId }: { connectionId: string; symbol: string; panelId: string },
): () => void {
  let newest: BidAsk | null = null;
  let tickedAt = 0;
  const takeNewest = () => {
    timer = undefined;
    const { quote: last, decimals } = store.getState();
    if (!newest || (last?.bid === newest.bid && last.ask === newest.ask)) return;
    const { bid, ask } = newest;
    store.setState({ quote: { bid, ask }, decimals: Math.max(decimals, decimalsOf(bid), decimalsOf(ask)) });
  };
  let timer: ReturnType<typeof setTimeout> | undefined = setTimeout(takeNewest, FIRST_AFTER_MS);
  const take = (quote: BidAsk) => {
    newest = quote;
    timer ??= setTimeout(takeNewest, SHOWN_EVERY_MS);
  };
  const ends = [
    addTickListener((tick) => {
      if (tick.symbol !== symbol || tick.connection_id !== connectionId || !(tick.bid > 0 && tick.ask > 0)) return;
      tickedAt = Date.now();
      take(tick);
    }),
    subscribeBridgeData(({ data, errorStreak, updatedAt }) => {
      const entry = data?.connections?.find((connection) => connection?.connectionId === connectionId);
      store.setState({
        balance: finiteOrNull(entry?.account?.balance),
        freeMargin: finiteOrNull(entry?.account?.freeMargin),
      });
      // After a failed poll these are the prices of the last good one.
      const isFresh = errorStreak === 0 && Date.now() - updatedAt < POLLED_WITHIN_MS;
      const isLive = Date.now() - tickedAt < TICK_LEADS_MS;
      const polled = isFresh && !isLive ? normalizeTicks(entry?.ticks).get(symbol) : undefined;
      if (polled) take(polled);
    }),
  ];
  void requestTickSubscription(connectionId, [symbol], "active", panelId);
  return () => {
    for (const end of ends) end();
    clearTimeout(timer);
    void requestTickSubscription(connectionId, [], "active", panelId);
  };
}
