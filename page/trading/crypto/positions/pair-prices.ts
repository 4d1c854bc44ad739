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

/** Null for what isn't known now: an old price is none. */
export interface PairPrices {
  /** Between bid and ask. */
  mid: number | null;
  /** By which the exchange values futures positions. */
  mark: number | null;
  /** Of the last trade with the pair's futures, where their market is. */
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
/** So long the exchange's word on a position is as new as a quote, and so long it is a price at all. */
const POSITION_FRESH_MS = 2000;
const POSITION_OLD_MS = 9000;
/** They are asked for all the time: without an answer for so long the computer slept, and the mark price is old, too. */
const QUOTE_OLD_MS = 12_000;

const feeds = new SharedSources(
  ({ exchange, pair, market }: PricedPair) => JSON.stringify([exchange, pair, market]),
  openFeed,
);

/** The exchange's own, by which it values a position; else Bitget's, as the nearest that can be had. */
export const priceOf = ({ mark, mid }: Pick<PairPrices, "mark" | "mid">): number | null => mark ?? mid;

/** For a press: after a sleep of the computer no timer may have run yet, and what stands there is hours old. */
export function dropOldPrices(): void {
  for (const feed of feeds.sources()) feed.dropOld();
}

/** What the market does while a question is read. */
const PRICE_MAY_MOVE = 0.005;

/** Whether an order that was asked about by one price may leave at the other. */
export const isStillPrice = (asked: number, now: number): boolean => isNearer(asked, now, asked * PRICE_MAY_MOVE);

/** Another pair has a new record from its first render on: an old price can't get into its orders. */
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
      // A price that nobody can trust any more is gone at once.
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

/** By which orders are carried out: the last trade where the market is followed, and not the mark price. */
export const marketOf = (prices: PairPrices): number | null => prices.last ?? priceOf(prices);

/** For a maker run: the market price of its own pair, whatever the panel shows meanwhile, and whether it is there at all. */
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
    // Without a network the last quote grows old, and only a failure says so.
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

/** Tells by which price the exchange values an open position of the pair: where its market isn't followed, no other is its own. */
function followPosition({ exchange, pair }: Omit<PricedPair, "market">, tell: (price: number | null) => void) {
  let isOpen = false;
  let toldAt = 0;
  const end = subscribeCryptoPositions((reply) => {
    const price = positiveOrNull(reply?.futures?.positions.find(({ symbol }) => symbol === pair)?.markPrice);
    isOpen = price !== null;
    toldAt = steadyNow();
    tell(price);
  }, exchange);
  const look = () => {
    const age = steadyNow() - toldAt;
    if (age > POSITION_OLD_MS) tell(null);
    // Beside the server's stream the positions are read rarely: a price that moves alone is no news there.
    if (isOpen && age > POSITION_FRESH_MS) refreshCryptoPositions(exchange);
  };
  return { look, end };
}

const midOf = (quote: Quote | null) => quote && (quote.bid + quote.ask) / 2;
