import { useEffect, useMemo } from "react";
import { fetchPairQuote, type Quote } from "../../../feeds/rest/quotes";
import type { CryptoMarket } from "../../../state/accounts/symbols/crypto-catalogue";
import { BeatView } from "../../../state/beat";
import { isNearer, positiveOrNull } from "../../../state/numbers";
import { startPoll } from "../../../state/poll";
import { SharedSources } from "../../../state/shared-sources";
import { steadyNow } from "../../../state/steady-clock";
import { createStore, type Store } from "../../../state/storage/create-store";
import { subscribeBitgetMark } from "./mark-ticker";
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
const POSITION_EVERY_MS = 3000;
/** They are asked for all the time: without an answer for so long the computer slept, and the mark price is old, too. */
const QUOTE_OLD_MS = 12_000;

const feeds = new SharedSources(
  ({ exchange, pair, market }: PricedPair) => JSON.stringify([exchange, pair, market]),
  openFeed,
);

/** What the position is worth now is told by the mark price; where there is none, by the quote. */
export const livePrice = ({ mark, mid }: PairPrices): number | null => mark ?? mid;

/**
 * For a press: after a sleep of the computer no timer may have run yet, and what stands there is hours old. Answers whether
 * the price by which the user has pressed is gone.
 */
export function dropOldPrices(shown: PairPricesStore): boolean {
  const { mid } = shown.getState();
  for (const feed of feeds.sources()) feed.dropOld();
  return mid !== null && shown.getState().mid === null;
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

/**
 * For a maker run: the price of its own pair, whatever the panel shows meanwhile, and whether it is there at all. An order
 * that must wait at the market is laid by the market, not by the mark price; and at an exchange whose market isn't followed
 * by what it says of a position there, before another exchange's quote.
 */
export function followRunPrice(pair: PricedPair): { now(): number | null; end(): void } {
  let latest = UNKNOWN;
  const leave = feeds.subscribe(pair, (prices) => {
    latest = prices;
  });
  const position = followPositionPrice(pair);
  return {
    now: () => latest.last ?? position.now() ?? latest.mid,
    end: () => {
      leave();
      position.end();
    },
  };
}

/** By which the exchange values an open position of the pair. It is asked for only as long as somebody wants to know it. */
function followPositionPrice({ exchange, pair }: PricedPair): { now(): number | null; end(): void } {
  let price: number | null = null;
  let toldAt = 0;
  let askedAt = 0;
  const end = subscribeCryptoPositions((reply) => {
    price = positiveOrNull(reply?.futures?.positions.find(({ symbol }) => symbol === pair)?.markPrice);
    toldAt = steadyNow();
  }, exchange);
  const now = () => {
    const at = steadyNow();
    // Beside the server's stream the positions are read rarely: a price that moves alone is no news there.
    if (at - Math.max(toldAt, askedAt) >= POSITION_EVERY_MS) {
      askedAt = at;
      refreshCryptoPositions(exchange);
    }
    return at - toldAt <= QUOTE_OLD_MS ? price : null;
  };
  return { now, end };
}

function openFeed({ exchange, pair, market }: PricedPair, tell: (prices: PairPrices) => void) {
  let prices = UNKNOWN;
  let quotedAt = steadyNow();
  const change = (patch: Partial<PairPrices>) => {
    prices = { ...prices, ...patch };
    tell(prices);
  };
  const quotes = startPoll({
    everyMs: QUOTE_EVERY_MS,
    // Without a network the last quote grows old, and only a failure says so.
    worksOffline: true,
    ask: () => fetchPairQuote(pair, market),
    take: (quote) => {
      quotedAt = steadyNow();
      change({ mid: midOf(quote) });
    },
    failed: () => change({ mid: null }),
  });
  const leaveMark =
    market === "futures"
      ? subscribeBitgetMark(exchange, pair, (tick) => change({ mark: tick?.mark ?? null, last: tick?.last ?? null }))
      : null;
  return {
    dropOld: () => {
      if (steadyNow() - quotedAt <= QUOTE_OLD_MS) return;
      change(UNKNOWN);
      quotes.askNow();
    },
    end: () => {
      quotes.end();
      leaveMark?.();
    },
  };
}

const midOf = (quote: Quote | null) => quote && (quote.bid + quote.ask) / 2;
