import { subscribeTrades } from "../../feeds/streams/subscribe";
import type { MarketTrade } from "../../feeds/streams/trades";
import { loadTradesSince } from "./trade-records";
import type { TradeSource } from "./trade-source";

const HOUR = 3_600_000;
/** By then the new line brings all trades, and what came before it stands in the records. */
const SUBSCRIBED_MS = 1000;

interface TradeListener {
  add(trade: MarketTrade): void;
  /** In any order, and some were told before. */
  addRecords(trades: readonly MarketTrade[]): void;
}

/**
 * Tells of the trades of the last hour and of all that follow, also of those that were made while the line was down. Answers
 * how to end it.
 */
export function followTrades(symbol: string, source: TradeSource, listener: TradeListener): () => void {
  const ending = new AbortController();
  const { signal } = ending;
  let newest = Date.now();
  const hear = (trade: MarketTrade) => {
    newest = Math.max(newest, trade.ts);
    listener.add(trade);
  };
  const recall = async (since: number) => {
    const trades = await loadTradesSince(symbol, source, since, signal);
    if (!signal.aborted && trades.length > 0) listener.addRecords(trades);
  };
  const opened = () => {
    const since = newest;
    setTimeout(() => signal.aborted || void recall(since), SUBSCRIBED_MS);
  };
  void recall(newest - HOUR);
  void subscribeTrades(symbol, hear, signal, source, "spot", opened);
  return () => ending.abort();
}
