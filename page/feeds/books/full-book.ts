import { binanceDepthSymbolOf } from "../catalogue";
import type { FeedUnsubscribe } from "../lines/keep-streaming";
import { BinanceFullBookStream, type FullBookSnapshot } from "./full-book-stream";

interface SharedBook {
  stream: BinanceFullBookStream;
  refs: number;
}

const books = new Map<string, SharedBook>();

export const hasFullBook = (symbol: string): boolean => binanceDepthSymbolOf(symbol) !== null;

/**
 * Calls `listener` once a second with the whole order book, while the book is known to be complete. All subscribers of
 * a symbol share one connection, which closes with the last subscription.
 */
export function subscribeFullBook(
  symbol: string,
  listener: (book: FullBookSnapshot) => void,
  signal?: AbortSignal,
): FeedUnsubscribe {
  if (signal?.aborted || !hasFullBook(symbol)) return () => {};
  const book = books.get(symbol) ?? { stream: new BinanceFullBookStream(symbol), refs: 0 };
  books.set(symbol, book);
  const removeListener = book.stream.addListener(listener);
  if (book.refs++ === 0) book.stream.connect();
  let hasEnded = false;
  const stop = () => {
    if (hasEnded) return;
    hasEnded = true;
    signal?.removeEventListener("abort", stop);
    removeListener();
    if (--book.refs > 0) return;
    book.stream.disconnect();
    books.delete(symbol);
  };
  signal?.addEventListener("abort", stop, { once: true });
  return stop;
}
