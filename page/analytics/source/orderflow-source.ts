import type { FeedExchange } from "../../feeds/streams/subscribe";
import type { CryptoMarket } from "../../state/accounts/symbols/crypto-catalogue";
import { instrumentOf } from "../../state/accounts/symbols/instrument";

/** The data feed that an order-flow panel uses. */
export interface ResolvedOrderflowSource {
  exchange: FeedExchange;
  marketType: CryptoMarket;
  /** Why another exchange's feed replaces the feed of the user's exchange. Null if the user's exchange is used. */
  reference: ReferenceReason | null;
}

/**
 * Why another exchange's feed is used:
 * - "binanceFutures": the terminal has no feed for Binance futures.
 * - "noFeed": the terminal has no feed for the user's exchange.
 * - "noBroker": the user has no exchange account.
 */
export type ReferenceReason = "binanceFutures" | "noFeed" | "noBroker";

/** The exchanges with an order-flow feed, in the order in which the menu lists them. */
export const ORDERFLOW_EXCHANGE_LABELS: Readonly<Record<FeedExchange, string>> = {
  bitget: "Bitget",
  okx: "OKX",
  binance: "Binance",
};

export const ORDER_FLOW_EXCHANGES = Object.keys(ORDERFLOW_EXCHANGE_LABELS) as readonly FeedExchange[];

/** The feeds that the terminal lacks, although it has a feed for the exchange's other market. */
const MISSING_FEEDS: Partial<Record<`${FeedExchange} ${CryptoMarket}`, ReferenceReason>> = {
  "binance futures": "binanceFutures",
};
const REFERENCES: Readonly<Record<CryptoMarket, FeedExchange>> = { spot: "binance", futures: "okx" };
const SYMBOLS: ReadonlySet<string> = new Set(["BTCUSD", "ETHUSD"]);

export const isOrderflowSymbol = (symbol: string): boolean => SYMBOLS.has(instrumentOf(symbol).own);

/**
 * Returns the feed for a symbol, or null if the symbol has no order flow. `exchangeOrConnection` is the id of an
 * exchange or of a connection. If that exchange has no feed for the market, a reference exchange is used instead.
 */
export function resolveOrderflowSource(
  exchangeOrConnection: string | null,
  marketType: CryptoMarket,
  symbol: string,
): ResolvedOrderflowSource | null {
  if (!isOrderflowSymbol(symbol)) return null;
  const exchange = normalizeOrderflowExchange(exchangeOrConnection);
  const missing = exchange && MISSING_FEEDS[`${exchange} ${marketType}`];
  if (exchange && !missing) return { exchange, marketType, reference: null };
  const reference = missing ?? (exchangeOrConnection?.trim() ? "noFeed" : "noBroker");
  return { exchange: REFERENCES[marketType], marketType, reference };
}

/** Returns the exchange for an id like "bitget" or "crypto-bitget-demo". Null if the terminal has no feed for it. */
export function normalizeOrderflowExchange(id: string | null): FeedExchange | null {
  const name = (id ?? "")
    .trim()
    .toLowerCase()
    .replace(/^crypto-/, "");
  return ORDER_FLOW_EXCHANGES.find((exchange) => exchange === (name === "bitget-demo" ? "bitget" : name)) ?? null;
}
