import type { FeedExchange } from "../../../src/page-api/hosts";
import type { CryptoMarket } from "../../state/accounts/symbols/crypto-catalogue";
import { type FeedOptions, type FeedUnsubscribe, keepStreaming } from "../lines/keep-streaming";
import type { SocketStream } from "../lines/socket-stream";
import {
  BinancePartialBookStream,
  BitgetFuturesBookStream,
  BitgetSpotBookStream,
  type BookSnapshot,
  type BookStream,
  OkxBookStream,
} from "./books";
import { ensureOkxContractValues } from "./okx-contracts";
import {
  BinanceTradeStream,
  BitgetFuturesTradeStream,
  BitgetSpotTradeStream,
  type MarketTrade,
  OkxTradeStream,
  type TradeStream,
} from "./trades";

export type { FeedExchange };
export type BookDepth = "5" | "15" | "50";

/**
 * Streams the public trades of an exchange, and reconnects after every failure. `onGap` is called whenever the
 * connection opens, breaks or falls silent. Trades may be missing then, so the caller must request the recorded trades.
 */
export function subscribeTrades(
  symbol: string,
  onTrade: (trade: MarketTrade) => void,
  signal?: AbortSignal,
  exchange: FeedExchange = "bitget",
  market: CryptoMarket = "spot",
  onGap?: () => void,
): Promise<FeedUnsubscribe> {
  const stream = TRADES[exchange][market]?.(symbol).onTrade(onTrade);
  if (onGap) stream?.onOpen(onGap);
  return subscribe(stream, exchange, market, { signal, onSilent: onGap });
}

/**
 * Streams the best levels of an exchange's order book. Each call of `onBook` gets all of them. `onSilent` is called
 * after 45 s without data, because the last book is outdated by then. The stream reconnects by itself.
 */
export function subscribeOrderBook(
  symbol: string,
  depth: BookDepth,
  onBook: (book: BookSnapshot) => void,
  signal?: AbortSignal,
  exchange: FeedExchange = "bitget",
  market: CryptoMarket = "spot",
  onSilent?: () => void,
): Promise<FeedUnsubscribe> {
  const stream = BOOKS[exchange][market]?.(symbol, depth).onBook(onBook);
  return subscribe(stream, exchange, market, { signal, onSilent });
}

/**
 * The stream for each exchange and market. Null if the terminal has none. Never use another market's stream instead,
 * because its prices differ.
 */
type Streams<Stream> = Readonly<Record<FeedExchange, Readonly<Record<CryptoMarket, Stream | null>>>>;

const TRADES: Streams<(symbol: string) => TradeStream> = {
  bitget: {
    spot: (symbol) => new BitgetSpotTradeStream(symbol),
    futures: (symbol) => new BitgetFuturesTradeStream(symbol),
  },
  okx: {
    spot: (symbol) => new OkxTradeStream(symbol, "spot"),
    futures: (symbol) => new OkxTradeStream(symbol, "futures"),
  },
  binance: { spot: (symbol) => new BinanceTradeStream(symbol), futures: null },
};

const BOOKS: Streams<(symbol: string, depth: BookDepth) => BookStream> = {
  bitget: {
    spot: (symbol, depth) => new BitgetSpotBookStream(symbol, depth),
    futures: (symbol, depth) => new BitgetFuturesBookStream(symbol, depth),
  },
  okx: {
    spot: (symbol) => new OkxBookStream(symbol, "spot"),
    futures: (symbol) => new OkxBookStream(symbol, "futures"),
  },
  binance: { spot: (symbol) => new BinancePartialBookStream(symbol), futures: null },
};

async function subscribe(
  stream: SocketStream<never> | undefined,
  exchange: FeedExchange,
  market: CryptoMarket,
  options: FeedOptions,
): Promise<FeedUnsubscribe> {
  if (exchange !== "okx" || market !== "futures") return keepStreaming(stream, options);
  await ensureOkxContractValues(options.signal);
  return keepStreaming(stream, { ...options, upkeep: ensureOkxContractValues });
}
