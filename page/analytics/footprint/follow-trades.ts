import { subscribeTrades } from "../../feeds/streams/subscribe";
import type { MarketTrade } from "../../feeds/streams/trades";
import { loadTradesSince } from "./trade-records";
import type { TradeSource } from "./trade-source";

const HOUR = 3_600_000;
/** By then the new line brings all trades, and what came before it stands in the records. */
const SUBSCRIBED_MS = 1000;
const RETRY_MS = 10_000;
/** The records repeat what was heard since, and of more trades than these nobody remembers that they were counted. */
const MOST_HEARD = 20_000;

interface Gap {
  /** From when on trades may be missing. */
  since: number;
  /** How many had been heard by then. */
  heard: number;
}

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
  let heard = 0;
  /** What was not told; null when all was. */
  let missing: Gap | null = { since: newest - HOUR, heard };
  let timer: ReturnType<typeof setTimeout> | undefined;
  const hear = (trade: MarketTrade) => {
    newest = Math.max(newest, trade.ts);
    heard++;
    listener.add(trade);
  };
  const miss = (gap: Gap, pause: number) => {
    const { since, heard } = missing ?? gap;
    missing = { since: Math.min(since, gap.since), heard: Math.min(heard, gap.heard) };
    clearTimeout(timer);
    timer = setTimeout(recall, pause);
  };
  const recall = async () => {
    const gap = missing;
    if (!gap) return;
    missing = null;
    const { trades, isWhole } = await loadTradesSince(symbol, source, gap.since, signal);
    if (signal.aborted) return;
    if (trades.length > 0) listener.addRecords(trades);
    // Without them a part of a candle would be shown as the whole.
    if (!isWhole && heard - gap.heard < MOST_HEARD) miss(gap, RETRY_MS);
  };
  void recall();
  void subscribeTrades(symbol, hear, signal, source, "spot", () => miss({ since: newest, heard }, SUBSCRIBED_MS));
  return () => {
    ending.abort();
    clearTimeout(timer);
  };
}
