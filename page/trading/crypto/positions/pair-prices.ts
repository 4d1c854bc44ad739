import { useEffect, useMemo } from "react";
import { fetchQuote, type Quote } from "../../../feeds/rest/quotes";
import type { CryptoMarket } from "../../../state/accounts/symbols/crypto-catalogue";
import { BeatView } from "../../../state/beat";
import { startPoll } from "../../../state/poll";
import { onSessionEnd } from "../../../state/server/user-session";
import { SharedSources } from "../../../state/shared-sources";
import { steadyNow } from "../../../state/steady-clock";
import { createStore, type Store } from "../../../state/storage/create-store";
import { subscribeBitgetMark } from "./mark-ticker";

/** Null for what isn't known now: an old price is none. */
export interface PairPrices {
  /** Between bid and ask. */
  mid: number | null;
  /** By which the exchange values futures positions. */
  mark: number | null;
}

export type PairPricesStore = Store<PairPrices>;

export interface PricedPair {
  exchange: string;
  pair: string;
  /** The pair as the page names it. */
  symbol: string;
  market: CryptoMarket;
}

const UNKNOWN: PairPrices = { mid: null, mark: null };
const QUOTE_EVERY_MS = 3000;
/** They are asked for all the time: without an answer for so long the computer slept, and the mark price is old, too. */
const QUOTE_OLD_MS = 12_000;

const feeds = new SharedSources(
  ({ exchange, pair, symbol, market }: PricedPair) => JSON.stringify([exchange, pair, symbol, market]),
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

/** Another pair has a new record from its first render on: an old price can't get into its orders. */
export function usePairPrices({
  exchange,
  pair,
  symbol,
  market,
}: Omit<PricedPair, "pair"> & { pair: string | null }): PairPricesStore {
  const prices = useMemo(() => createStore<PairPrices>(() => UNKNOWN), [exchange, pair, symbol, market]);
  useEffect(() => {
    if (!pair) return;
    let newest = UNKNOWN;
    const view = new BeatView(() => prices.setState(newest));
    const leave = feeds.subscribe({ exchange, pair, symbol, market }, (now) => {
      newest = now;
      // A price that nobody can trust any more is gone at once.
      if (now.mark === null || now.mid === null) view.show();
      else view.changed();
    });
    return () => {
      leave();
      view.end();
    };
  }, [prices, exchange, pair, symbol, market]);
  return prices;
}

const ofRuns = new Set<() => void>();

onSessionEnd(() => {
  for (const end of ofRuns) end();
});

/** For a maker run: the price of its own pair, whatever the panel shows meanwhile, and whether it is there at all. */
export function followRunPrice(pair: PricedPair): { now(): number | null; end(): void } {
  let latest = UNKNOWN;
  const leave = feeds.subscribe(pair, (prices) => {
    latest = prices;
  });
  const end = () => {
    latest = UNKNOWN;
    if (ofRuns.delete(end)) leave();
  };
  ofRuns.add(end);
  return { now: () => livePrice(latest), end };
}

function openFeed({ exchange, pair, symbol, market }: PricedPair, tell: (prices: PairPrices) => void) {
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
    ask: () => fetchQuote(symbol, { cryptoBound: true }),
    take: (quote) => {
      quotedAt = steadyNow();
      change({ mid: midOf(quote) });
    },
    failed: () => change({ mid: null }),
  });
  const leaveMark =
    market === "futures" ? subscribeBitgetMark(exchange, pair, (tick) => change({ mark: tick?.mark ?? null })) : null;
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

const midOf = ({ source, bid, ask }: Quote) => (source === "sample" || source === "none" ? null : (bid + ask) / 2);
