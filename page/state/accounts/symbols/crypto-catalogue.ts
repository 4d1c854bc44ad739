/** The pairs of the connected exchanges, in memory: upper-case exchange names such as BTCUSDT. */
export interface CryptoCatalogueEntry {
  alle: ReadonlySet<string>;
  spot: ReadonlySet<string>;
  futures: ReadonlySet<string>;
  /** The exchange's lists came back whole: a missing pair can't be traded there. */
  vollstaendig: boolean;
}

export type CryptoMarket = "spot" | "futures";

const NO_EXCHANGE = "__standard__";
const CONNECTION_PREFIX = "crypto-";

/** Display names while no catalogue is known. */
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

/** Without an exchange: all of them. */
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

/** Without an exchange: the one stored without a name, else the only one there is. */
export function cryptoCatalogueEntry(exchange?: string | null): CryptoCatalogueEntry | null {
  const entry = cryptoSymbolCatalogue.get(keyOf(exchange));
  if (entry || exchange?.trim()) return entry ?? null;
  const [only, second] = cryptoSymbolCatalogue.values();
  return only && !second ? only : null;
}

/** The names that the page shows for the exchange's USDT pairs. */
export function cryptoDisplaySymbols(exchange?: string | null): string[] {
  const entry = cryptoCatalogueEntry(exchange);
  if (!entry) return [...CRYPTO_DEFAULT_PAIRS];
  return [...entry.alle]
    .filter((pair) => pair.endsWith("USDT"))
    .map((pair) => pair.slice(0, -1))
    .sort();
}

/** The exchange's pair for a name of the page; null when it has none. A name that is a pair already counts as none. */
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
