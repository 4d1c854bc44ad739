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
 * The public trades of an exchange. They go on by themselves after every failure; `onGap` is called whenever the line opens,
 * breaks or falls silent, since what is traded meanwhile must be asked for.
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
 * The top of an exchange's book, whole with each push. `onSilent` is called when nothing came for 45 s: the last book is
 * then no longer the market's. It goes on by itself.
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

/** Each exchange says of each market what it has, so that none gets another's prices; null where it offers none. */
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
