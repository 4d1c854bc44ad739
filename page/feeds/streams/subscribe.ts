import type { CryptoMarket } from "../../state/accounts/symbols/crypto-catalogue";
import {
  BinancePartialBookStream,
  BitgetFuturesBookStream,
  BitgetSpotBookStream,
  type BookSnapshot,
  OkxBookStream,
} from "./books";
import { type FeedOptions, type FeedUnsubscribe, keepStreaming } from "./keep-streaming";
import { ensureOkxContractValues } from "./okx-contracts";
import type { SocketStream } from "./socket-stream";
import {
  BinanceTradeStream,
  BitgetFuturesTradeStream,
  BitgetSpotTradeStream,
  type MarketTrade,
  OkxTradeStream,
} from "./trades";

export type FeedExchange = "bitget" | "okx" | "binance";
export type BookDepth = "5" | "15" | "50";

/**
 * The public trades of an exchange. They go on by themselves after every failure; `onOpen` is called whenever the line
 * opens, since what was traded before must be asked for.
 */
export function subscribeTrades(
  symbol: string,
  onTrade: (trade: MarketTrade) => void,
  signal?: AbortSignal,
  exchange: FeedExchange = "bitget",
  market: CryptoMarket = "spot",
  onOpen?: () => void,
): Promise<FeedUnsubscribe> {
  const stream = createTradeStream(exchange, market, symbol)?.onTrade(onTrade);
  if (onOpen) stream?.onOpen(onOpen);
  return subscribe(stream, exchange, market, { signal });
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
  const stream = createBookStream(exchange, market, symbol, depth)?.onBook(onBook);
  return subscribe(stream, exchange, market, { signal, onSilent });
}

export function createTradeStream(exchange: FeedExchange, market: CryptoMarket, symbol: string) {
  if (exchange === "okx") return new OkxTradeStream(symbol, market);
  if (exchange === "bitget")
    return market === "futures" ? new BitgetFuturesTradeStream(symbol) : new BitgetSpotTradeStream(symbol);
  return market === "spot" ? new BinanceTradeStream(symbol) : undefined;
}

export function createBookStream(exchange: FeedExchange, market: CryptoMarket, symbol: string, depth: BookDepth) {
  if (exchange === "okx") return new OkxBookStream(symbol, market);
  if (exchange === "bitget")
    return market === "futures" ? new BitgetFuturesBookStream(symbol, depth) : new BitgetSpotBookStream(symbol, depth);
  return market === "spot" ? new BinancePartialBookStream(symbol) : undefined;
}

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
