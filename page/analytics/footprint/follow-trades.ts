import { subscribeTrades } from "../../feeds/streams/subscribe";
import type { MarketTrade } from "../../feeds/streams/trades";
import { startPoll } from "../../state/poll";
import type { TradeGap, TradeGaps } from "./trade-gaps";
import { loadTrades } from "./trade-records";
import type { TradeSource } from "./trade-source";

const CHECK_MS = 1000;
const SLOWEST_MS = 60_000;

interface TradeListener {
  /** The periods with missing trades. `followTrades` loads these trades from the server or the exchange. */
  readonly gaps: TradeGaps;
  add(trade: MarketTrade): void;
}

/**
 * Calls `listener.add` once for each new trade, and for each older trade within the periods of `listener.gaps`. Returns
 * a function that stops the calls.
 */
export function followTrades(symbol: string, source: TradeSource, listener: TradeListener): () => void {
  const ending = new AbortController();
  const { signal } = ending;
  const { gaps } = listener;
  const ask = async () => {
    for (const gap of gaps.due()) {
      for (let rest: TradeGap | null = gap; rest; ) {
        const records = await loadTrades(symbol, source, rest, signal);
        if (signal.aborted) return;
        const found = gaps.fill(rest, records);
        for (const trade of found.trades) listener.add(trade);
        rest = found.rest;
      }
    }
  };
  const poll = startPoll({ everyMs: CHECK_MS, slowestMs: SLOWEST_MS, ask });
  const hear = (trade: MarketTrade) => gaps.hear(trade) && listener.add(trade);
  const miss = () => {
    gaps.open();
    poll.askNow();
  };
  void subscribeTrades(symbol, hear, signal, source, "spot", miss);
  return () => {
    ending.abort();
    poll.end();
  };
}
