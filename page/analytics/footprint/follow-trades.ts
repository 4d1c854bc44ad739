import { subscribeTrades } from "../../feeds/streams/subscribe";
import type { MarketTrade } from "../../feeds/streams/trades";
import { loadTradesSince } from "./trade-records";
import type { TradeSource } from "./trade-source";

const HOUR = 3_600_000;
/** By then the new line brings all trades, and what came before it stands in the records. */
const SUBSCRIBED_MS = 1000;
const RETRY_MS = 10_000;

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
  /** From when on some trades were not told; null when all were. */
  let missingSince: number | null = newest - HOUR;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const hear = (trade: MarketTrade) => {
    newest = Math.max(newest, trade.ts);
    listener.add(trade);
  };
  const miss = (since: number, pause: number) => {
    missingSince = Math.min(since, missingSince ?? since);
    clearTimeout(timer);
    timer = setTimeout(recall, pause);
  };
  const recall = async () => {
    const since = missingSince;
    if (since === null) return;
    missingSince = null;
    const { trades, isWhole } = await loadTradesSince(symbol, source, since, signal);
    if (signal.aborted) return;
    if (trades.length > 0) listener.addRecords(trades);
    // Without them a part of a candle would be shown as the whole.
    if (!isWhole) miss(since, RETRY_MS);
  };
  void recall();
  void subscribeTrades(symbol, hear, signal, source, "spot", () => miss(newest, SUBSCRIBED_MS));
  return () => {
    ending.abort();
    clearTimeout(timer);
  };
}
