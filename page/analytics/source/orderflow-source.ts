import type { FeedExchange } from "../../feeds/streams/subscribe";
import type { CryptoMarket } from "../../state/accounts/symbols/crypto-catalogue";
import { instrumentOf } from "../../state/accounts/symbols/instrument";

/** The feed that an order-flow panel reads. */
export interface ResolvedOrderflowSource {
  exchange: FeedExchange;
  marketType: CryptoMarket;
  /** Why another exchange stands in for the user's own; null when none does. */
  reference: ReferenceReason | null;
}

/** The user's Binance has no futures here; his exchange has no open feed; or he has connected none. */
export type ReferenceReason = "binanceFutures" | "noFeed" | "noBroker";

/** In the order in which they are offered. */
export const ORDERFLOW_EXCHANGE_LABELS: Readonly<Record<FeedExchange, string>> = {
  bitget: "Bitget",
  okx: "OKX",
  binance: "Binance",
};

export const ORDER_FLOW_EXCHANGES = Object.keys(ORDERFLOW_EXCHANGE_LABELS) as readonly FeedExchange[];

const MARKETS: Readonly<Record<FeedExchange, readonly CryptoMarket[]>> = {
  bitget: ["spot", "futures"],
  okx: ["spot", "futures"],
  binance: ["spot"],
};
const REFERENCES: Readonly<Record<CryptoMarket, FeedExchange>> = { spot: "binance", futures: "okx" };
const SYMBOLS: ReadonlySet<string> = new Set(["BTCUSD", "ETHUSD"]);

export const isOrderflowSymbol = (symbol: string): boolean => SYMBOLS.has(instrumentOf(symbol).own);

/**
 * The feed for a symbol, from the id of an exchange or of its connection; null when the symbol has no order flow. Where the
 * exchange has no feed for the market, a reference exchange has.
 */
export function resolveOrderflowSource(
  exchangeOrConnection: string | null,
  marketType: CryptoMarket,
  symbol: string,
): ResolvedOrderflowSource | null {
  if (!isOrderflowSymbol(symbol)) return null;
  const exchange = normalizeOrderflowExchange(exchangeOrConnection);
  if (exchange && MARKETS[exchange].includes(marketType)) return { exchange, marketType, reference: null };
  const reference = exchange ? "binanceFutures" : exchangeOrConnection?.trim() ? "noFeed" : "noBroker";
  return { exchange: REFERENCES[marketType], marketType, reference };
}

/** Takes "bitget", "crypto-bitget" or "crypto-bitget-demo"; null for an exchange without open feeds. */
export function normalizeOrderflowExchange(id: string | null): FeedExchange | null {
  const name = (id ?? "")
    .trim()
    .toLowerCase()
    .replace(/^crypto-/, "");
  return ORDER_FLOW_EXCHANGES.find((exchange) => exchange === (name === "bitget-demo" ? "bitget" : name)) ?? null;
}
