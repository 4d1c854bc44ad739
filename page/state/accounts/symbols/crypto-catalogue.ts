/** The pairs of one connected exchange, in upper case, such as BTCUSDT. Not stored. */
export interface CryptoCatalogueEntry {
  alle: ReadonlySet<string>;
  spot: ReadonlySet<string>;
  futures: ReadonlySet<string>;
  /** True if the exchange has sent complete lists. A missing pair then can't be traded there. */
  vollstaendig: boolean;
}

export type CryptoMarket = "spot" | "futures";

const NO_EXCHANGE = "__standard__";
const CONNECTION_PREFIX = "crypto-";

/** The symbols to show until the pairs of an exchange are known. */
export const CRYPTO_DEFAULT_PAIRS: readonly string[] = ["BTCUSD", "ETHUSD"];

const cryptoSymbolCatalogue = new Map<string, CryptoCatalogueEntry>();

export function setCryptoCatalogue(
  spotPairs: unknown,
  futuresPairs: unknown,
  exchange: string | null | undefined,
  complete = true,
): void {
  const spot = pairSet(spotPairs);
  const futures = pairSet(futuresPairs);
  cryptoSymbolCatalogue.set(keyOf(exchange), {
    alle: new Set([...spot, ...futures]),
    spot,
    futures,
    vollstaendig: complete,
  });
}

export function clearCryptoCatalogue(exchange?: string | null): void {
  if (exchange) cryptoSymbolCatalogue.delete(keyOf(exchange));
  else cryptoSymbolCatalogue.clear();
}

export function hasCryptoCatalogue(exchange?: string | null): boolean {
  return cryptoSymbolCatalogue.has(keyOf(exchange));
}

export function isCryptoCatalogueComplete(exchange?: string | null): boolean {
  return cryptoSymbolCatalogue.get(keyOf(exchange))?.vollstaendig === true;
}

export const exchangesWithCatalogue = (): string[] => [...cryptoSymbolCatalogue.keys()];

/**
 * Returns the exchange's pairs, or null if they are unknown. Without `exchange`, returns the pairs that were stored
 * without an exchange. If there are none, but only one exchange has stored pairs, returns that exchange's pairs.
 */
export function cryptoCatalogueEntry(exchange?: string | null): CryptoCatalogueEntry | null {
  const entry = cryptoSymbolCatalogue.get(keyOf(exchange));
  if (entry || exchange?.trim()) return entry ?? null;
  const [only, second] = cryptoSymbolCatalogue.values();
  return only && !second ? only : null;
}

/** Returns the terminal's symbols for the exchange's USDT pairs, for example BTCUSD for BTCUSDT. */
export function cryptoDisplaySymbols(exchange?: string | null): string[] {
  const entry = cryptoCatalogueEntry(exchange);
  if (!entry) return [...CRYPTO_DEFAULT_PAIRS];
  return [...entry.alle]
    .filter((pair) => pair.endsWith("USDT"))
    .map((pair) => pair.slice(0, -1))
    .sort();
}

/**
 * Returns the exchange's pair for a terminal symbol (BTCUSD → BTCUSDT). Null if the exchange has no such pair, or if
 * `symbol` is already a pair.
 */
export function toExchangeSymbol(symbol: string, exchange?: string | null, market?: CryptoMarket): string | null {
  const name = symbol.trim().toUpperCase();
  const entry = cryptoCatalogueEntry(exchange);
  if (!entry || !name.endsWith("USD")) return null;
  const pair = `${name}T`;
  return entry[market ?? "alle"].has(pair) ? pair : null;
}

export function isCryptoConnectionId(id: string): boolean {
  return id.startsWith(CONNECTION_PREFIX);
}

export function exchangeOfConnection(id: string): string | null {
  return (isCryptoConnectionId(id) && id.slice(CONNECTION_PREFIX.length).trim()) || null;
}

function keyOf(exchange: string | null | undefined): string {
  return exchange?.trim().toLowerCase() || NO_EXCHANGE;
}

function pairSet(pairs: unknown): Set<string> {
  const names = Array.isArray(pairs) ? pairs.filter((pair) => typeof pair === "string") : [];
  return new Set(names.map((pair) => pair.trim().toUpperCase()).filter(Boolean));
}
