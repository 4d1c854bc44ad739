/** Keys of the page's own stores; everything else in the storage is view preferences or bookkeeping. */
export const STORE_KEY = /^(brantel|kestrova)-/;

/** Bookkeeping that goes with a user's stores, outside the names that travel to the server. */
export const USER_MARK_PREFIX = "terminal.user-mark.";

/** A stop whose sending stayed unclear, by exchange, pair and side. */
export const TPSL_UNCLEAR_PREFIX = "tpsl-unclear:";

/** What the next order from a chart buys, by exchange, symbol and unit. */
export const CHART_AMOUNT_PREFIX = "brantel.chartorder.menge.";

/** Whether the next order is for spot or futures, by panel. */
export const CRYPTO_MARKET_PREFIX = "cryptoTrade.markt:";

const USER_PREFIXES = [USER_MARK_PREFIX, TPSL_UNCLEAR_PREFIX, CHART_AMOUNT_PREFIX, CRYPTO_MARKET_PREFIX];

/** Kept for the machine, whoever signs in; the broker choices hold an entry per user. */
const SHARED_KEYS = new Set([
  "brantel-broker-wahl-v1",
  "brantel-broker-names-v1",
  "brantel-terminal-dismissed-update-versions",
]);

export function belongsToUser(key: string): boolean {
  if (STORE_KEY.test(key)) return !SHARED_KEYS.has(key);
  return USER_PREFIXES.some((prefix) => key.startsWith(prefix));
}
