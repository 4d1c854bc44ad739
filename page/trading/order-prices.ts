import { subscribeBridgeData } from "../state/bridge-data";
import { createStore, type Store } from "../state/create-store";
import { plainDecimal } from "../state/decimal-text";
import { addTickListener, requestTickSubscription } from "../state/ticks";
import { type BidAsk, normalizeTicks } from "../state/ticks-normalize";
import { finiteOrNull } from "./numbers";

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

/** Keeps the record up to date until the answered function is called. */
export function followOrderPrices(
  store: OrderPricesStore,
  { connectionId, symbol, panelId }: { connectionId: string; symbol: string; panelId: string },
): () => void {
  let newest: BidAsk | null = null;
  let isLive = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const take = (quote: BidAsk) => {
    const { quote: last, decimals } = store.getState();
    if (last?.bid === quote.bid && last.ask === quote.ask) return;
    store.setState({ quote, decimals: Math.max(decimals, decimalsOf(quote.bid), decimalsOf(quote.ask)) });
  };
  const takeNewest = () => {
    timer = undefined;
    if (newest) take(newest);
  };
  const ends = [
    addTickListener((tick) => {
      if (tick.symbol !== symbol || tick.connection_id !== connectionId || !(tick.bid > 0 && tick.ask > 0)) return;
      newest = tick;
      if (!isLive) take(tick);
      else timer ??= setTimeout(takeNewest, SHOWN_EVERY_MS);
      isLive = true;
    }),
    subscribeBridgeData(({ data, errorStreak }) => {
      const entry = data?.connections?.find((connection) => connection?.connectionId === connectionId);
      store.setState({
        balance: finiteOrNull(entry?.account?.balance),
        freeMargin: finiteOrNull(entry?.account?.freeMargin),
      });
      // After a failed poll these are the prices of the last good one.
      const polled = errorStreak === 0 && !isLive ? normalizeTicks(entry?.ticks).get(symbol) : undefined;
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

const decimalsOf = (price: number) => Math.min(8, plainDecimal(price).split(".")[1]?.length ?? 0);
