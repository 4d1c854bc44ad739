import type { CryptoMarket } from "../../state/accounts/symbols/crypto-catalogue";
import {
  BinancePartialBookStream,
  BitgetFuturesBookStream,
  BitgetSpotBookStream,
  type BookSnapshot,
  OkxBookStream,
} from "./books";
import { ensureOkxContractValuesForStreams } from "./okx-contracts";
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

/** Stops the feed. Aborting the signal that was given when subscribing does the same. */
export type FeedUnsubscribe = () => void;

/** A stream that gave up is replaced so often, and whenever the machine is back online. */
export const STREAM_RENEWAL_MS = 30_000;

export function subscribeTrades(
  symbol: string,
  onTrade: (trade: MarketTrade) => void,
  signal?: AbortSignal,
  exchange: FeedExchange = "bitget",
  market: CryptoMarket = "spot",
): Promise<FeedUnsubscribe> {
  return subscribe(() => createTradeStream(exchange, market, symbol)?.onTrade(onTrade), signal, exchange, market);
}

export function subscribeOrderBook(
  symbol: string,
  depth: BookDepth,
  onBook: (book: BookSnapshot) => void,
  signal?: AbortSignal,
  exchange: FeedExchange = "bitget",
  market: CryptoMarket = "spot",
): Promise<FeedUnsubscribe> {
  return subscribe(() => createBookStream(exchange, market, symbol, depth)?.onBook(onBook), signal, exchange, market);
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
  create: () => SocketStream<never> | undefined,
  signal: AbortSignal | undefined,
  exchange: FeedExchange,
  market: CryptoMarket,
): Promise<FeedUnsubscribe> {
  if (signal?.aborted) return () => {};
  if (exchange === "okx" && market === "futures") await ensureOkxContractValuesForStreams(signal);
  return signal?.aborted ? () => {} : keepStreaming(create, signal);
}

/**
 * Runs a stream until it is stopped. One that gave up is replaced: else a short loss of the network would leave an old
 * book or price on the screen as if it were the current one.
 */
export function keepStreaming(create: () => SocketStream<never> | undefined, signal?: AbortSignal): FeedUnsubscribe {
  let stream = create();
  if (!stream?.isAvailable()) return () => {};
  const renew = () => {
    if (!stream?.reconnect.giveUp) return;
    stream.disconnect();
    stream = create();
    stream?.connect();
  };
  const timer = setInterval(renew, STREAM_RENEWAL_MS);
  window.addEventListener("online", renew);
  const stop = () => {
    signal?.removeEventListener("abort", stop);
    window.removeEventListener("online", renew);
    clearInterval(timer);
    stream?.disconnect();
  };
  signal?.addEventListener("abort", stop, { once: true });
  stream.connect();
  return stop;
}
