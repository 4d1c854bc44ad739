import { startPoll } from "../../state/poll";
import { PRICES_AT_ONCE } from "./price-turns";
import { fetchQuotesBatch, type Quote } from "./quotes";

/** For more symbols than this, one request for all pairs brings newer prices than a request for each symbol. */
const MANY = 4 * PRICES_AT_ONCE;

/**
 * Calls `take` again and again with the public prices of an exchange's symbols. Returns a function that ends this. A
 * long list is requested in parts, so that the alerts don't wait for a whole watchlist. Each symbol gets a new price
 * about every `everyMs`, or less often if the exchange's limit doesn't allow that for so many symbols.
 */
export function followQuotes(
  symbols: readonly string[],
  { everyMs, restsHidden = false }: { everyMs: number; restsHidden?: boolean },
  take: (quotes: Quote[]) => void,
): () => void {
  if (symbols.length === 0) return () => {};
  let next = 0;
  return startPoll({
    everyMs: everyMs / Math.ceil(symbols.length / PRICES_AT_ONCE),
    restsHidden,
    ask: () => {
      const part = symbols.slice(next, next + PRICES_AT_ONCE);
      next = next + PRICES_AT_ONCE < symbols.length ? next + PRICES_AT_ONCE : 0;
      const isOfLongList = symbols.length > MANY;
      return fetchQuotesBatch(part, new Set(part), { allowBitgetFallback: false, isOfLongList });
    },
    take,
  }).end;
}
