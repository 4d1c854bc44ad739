import { useEffect, useMemo } from "react";
import { fetchPairQuote, type Quote } from "../../../feeds/rest/quotes";
import type { CryptoMarket } from "../../../state/accounts/symbols/crypto-catalogue";
import { BeatView } from "../../../state/beat";
import { isNearer, positiveOrNull } from "../../../state/numbers";
import { startPoll } from "../../../state/poll";
import { SharedSources } from "../../../state/shared-sources";
import { createStore, type Store } from "../../../state/storage/create-store";
import { steadyNow } from "../../../state/when";
import { type MarkTick, subscribeBitgetMark } from "./mark-ticker";
import { refreshCryptoPositions, subscribeCryptoPositions } from "./positions-feed";

/** The current prices of a pair. A price is null if it is unknown or too old. */
export interface PairPrices {
  /** The middle between bid and ask at Bitget, even if the pair is traded at another exchange. */
  mid: number | null;
  /** The price that the exchange uses to value futures positions. */
  mark: number | null;
  /** The price of the last futures trade. Only known for Bitget. */
  last: number | null;
}

export type PairPricesStore = Store<PairPrices>;

export interface PricedPair {
  exchange: string;
  pair: string;
  market: CryptoMarket;
}

const UNKNOWN: PairPrices = { mid: null, mark: null, last: null };
const QUOTE_EVERY_MS = 3000;
/** A mark price from the list of positions is requested again after this time, and dropped after `POSITION_OLD_MS`. */
const POSITION_FRESH_MS = 2000;
const POSITION_OLD_MS = 9000;
/** If no quote has arrived for this long, usually because the computer was asleep, all prices count as old. */
const QUOTE_OLD_MS = 12_000;

const feeds = new SharedSources(
  ({ exchange, pair, market }: PricedPair) => JSON.stringify([exchange, pair, market]),
  openFeed,
);

/**
 * Returns the exchange's mark price. If it isn't known, returns the middle between bid and ask at Bitget, which is a
 * good estimate for all exchanges.
 */
export const priceOf = ({ mark, mid }: Pick<PairPrices, "mark" | "mid">): number | null => mark ?? mid;

/**
 * Removes the prices from before the computer slept. Call this before the prices are used for an order. Right after the
 * computer wakes up, the user can place an order before a timer has removed the old prices.
 */
export function dropOldPrices(): void {
  for (const feed of feeds.sources()) feed.dropOld();
}

/** How far the price may move while the user reads a question, as a share of the price. */
const PRICE_MAY_MOVE = 0.005;

/** Returns true if an order that was confirmed at the price `asked` may be sent at the price `now`. */
export const isStillPrice = (asked: number, now: number): boolean => isNearer(asked, now, asked * PRICE_MAY_MOVE);

/**
 * Returns a store with the current prices of the pair. A new pair immediately gets a new store, so that the price of
 * another pair can't get into an order.
 */
export function usePairPrices({
  exchange,
  pair,
  market,
}: Omit<PricedPair, "pair"> & { pair: string | null }): PairPricesStore {
  const prices = useMemo(() => createStore<PairPrices>(() => UNKNOWN), [exchange, pair, market]);
  useEffect(() => {
    if (!pair) return;
    let newest = UNKNOWN;
    const view = new BeatView(() => prices.setState(newest));
    const leave = feeds.subscribe({ exchange, pair, market }, (now) => {
      newest = now;
      // If a price is missing now, show that immediately. All other changes wait for the next screen update, so that
      // all prices on the screen change together.
      if (now.mark === null || now.mid === null) view.show();
      else view.changed();
    });
    return () => {
      leave();
      view.end();
    };
  }, [prices, exchange, pair, market]);
  return prices;
}

/**
 * Returns the price of the last trade, which is closest to the price of the next fill. If that price isn't known,
 * returns the mark price or the middle price.
 */
export const marketOf = (prices: PairPrices): number | null => prices.last ?? priceOf(prices);

/** Follows the market price of a pair for a maker run, no matter which pair the panels show. */
export function followRunPrice(pair: PricedPair): { now(): number | null; end(): void } {
  let latest = UNKNOWN;
  const end = feeds.subscribe(pair, (prices) => {
    latest = prices;
  });
  return { now: () => marketOf(latest), end };
}

function openFeed({ exchange, pair, market }: PricedPair, tell: (prices: PairPrices) => void) {
  let mid: number | null = null;
  let tick: MarkTick | null = null;
  let ofPosition: number | null = null;
  let quotedAt = steadyNow();
  const show = () => tell({ mid, mark: tick?.mark ?? ofPosition, last: tick?.last ?? null });
  const position =
    market === "futures"
      ? followPosition({ exchange, pair }, (price) => {
          if (price === ofPosition) return;
          ofPosition = price;
          show();
        })
      : null;
  const leaveMark =
    market === "futures"
      ? subscribeBitgetMark(exchange, pair, (next) => {
          tick = next;
          show();
        })
      : null;
  const quotes = startPoll({
    everyMs: QUOTE_EVERY_MS,
    // Also request quotes while offline, because only a failure shows that the last quote is outdated.
    worksOffline: true,
    ask: () => {
      if (!tick) position?.look();
      return fetchPairQuote(pair, market);
    },
    take: (quote) => {
      quotedAt = steadyNow();
      mid = midOf(quote);
      show();
    },
    failed: () => {
      mid = null;
      show();
    },
  });
  return {
    dropOld: () => {
      if (steadyNow() - quotedAt <= QUOTE_OLD_MS) return;
      mid = tick = ofPosition = null;
      show();
      quotes.askNow();
    },
    end: () => {
      quotes.end();
      position?.end();
      leaveMark?.();
    },
  };
}

/** Reports the mark price from the exchange's list of positions, or null if the pair has no open position. */
function followPosition({ exchange, pair }: Omit<PricedPair, "market">, tell: (price: number | null) => void) {
  let isOpen = false;
  let receivedAt = 0;
  const end = subscribeCryptoPositions((reply) => {
    const price = positiveOrNull(reply?.futures?.positions.find(({ symbol }) => symbol === pair)?.markPrice);
    isOpen = price !== null;
    receivedAt = steadyNow();
    tell(price);
  }, exchange);
  const look = () => {
    const age = steadyNow() - receivedAt;
    if (age > POSITION_OLD_MS) tell(null);
    // A newer mark price only comes with a new list of positions. While the server reports changes by itself, this list
    // is rarely requested, so request it here.
    if (isOpen && age > POSITION_FRESH_MS) refreshCryptoPositions(exchange);
  };
  return { look, end };
}

const midOf = (quote: Quote | null) => quote && (quote.bid + quote.ask) / 2;
