/** Keys of the page's own stores; everything else in the storage is view preferences or bookkeeping. */
export const STORE_KEY = /^(brantel|kestrova)-/;

/** Bookkeeping that goes with a user's stores, outside the names that travel to the server. */
export const USER_MARK_PREFIX = "terminal.user-mark.";

/** A stop whose sending stayed unclear, by exchange, pair and side. */
export const TPSL_UNCLEAR_PREFIX = "tpsl-unclear:";

/** Kept for the machine, whoever signs in; the broker choices hold an entry per user. */
const SHARED_KEYS = new Set([
  "brantel-broker-wahl-v1",
  "brantel-broker-names-v1",
  "brantel-terminal-dismissed-update-versions",
]);

export function belongsToUser(key: string): boolean {
  if (STORE_KEY.test(key)) return !SHARED_KEYS.has(key);
  return key.startsWith(USER_MARK_PREFIX) || key.startsWith(TPSL_UNCLEAR_PREFIX);
}
