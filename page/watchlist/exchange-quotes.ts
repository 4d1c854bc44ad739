import { fetchQuotesBatch } from "../feeds/rest/quotes";
import { startPoll } from "../state/poll";
import { steadyNow } from "../state/when";
import type { RowQuote } from "./row-figures";

const EVERY_MS = 2500;
/**
 * The exchange answers at most 20 requests a second. A long list is requested in parts of only half as many, because
 * the trade panel and the alerts also request prices.
 */
const AT_ONCE = 10;
const TURN_MS = 1000;

/** Calls `take` again and again with the prices of an exchange's symbols. Returns a function that ends this. */
export function followExchangeQuotes(symbols: readonly string[], take: (quotes: RowQuote[]) => void): () => void {
  if (symbols.length === 0) return () => {};
  const all = new Set(symbols);
  let next = 0;
  const poll = startPoll({
    everyMs: symbols.length > AT_ONCE ? TURN_MS : EVERY_MS,
    restsHidden: true,
    ask: () => {
      const turn = symbols.slice(next, next + AT_ONCE);
      next = next + AT_ONCE < symbols.length ? next + AT_ONCE : 0;
      return fetchQuotesBatch(turn, all, { allowBitgetFallback: false });
    },
    take: (quotes) =>
      take(quotes.map(({ symbol, bid, ask, source }) => ({ symbol, bid, ask, source, at: steadyNow() }))),
  });
  return poll.end;
}
