import { flushPersistedStores, reloadPersistedStores } from "./create-store";
import { readText, storedKeys, writeText } from "./local-storage";

/** Keys of the page's own stores; everything else in the storage is view preferences or bookkeeping. */
export const STORE_KEY = /^(brantel|kestrova)-/;

/** Bookkeeping that goes with a user's stores, outside the names that travel to the server. */
export const USER_MARK_PREFIX = "terminal.user-mark.";

const OWNER_KEY = "terminal.storage-owner";

/** Kept for the machine, whoever signs in; the broker choices hold an entry per user. */
const SHARED_KEYS = new Set([
  "brantel-broker-wahl-v1",
  "brantel-broker-aufgeloest-v1",
  "brantel-broker-names-v1",
  "brantel-saved-layouts-v1",
  "brantel-terminal-dismissed-update-versions",
]);

export function storageOwner(): string | null {
  return readText(OWNER_KEY);
}

/**
 * Makes the stores those of this user. What another user left, perhaps not uploaded yet, is put aside under his id
 * and comes back with him. To be called before any view learns of the new user.
 */
export function handStorageTo(userId: string): void {
  const owner = storageOwner();
  if (owner === userId) return;
  flushPersistedStores();
  if (!writeText(OWNER_KEY, userId)) return;
  // Never claimed before: what was stored until now is this user's own.
  if (owner === null) return;
  for (const key of storedKeys()) if (belongsToUser(key)) moveText(key, asideOf(owner) + key);
  const aside = asideOf(userId);
  for (const key of storedKeys()) if (key.startsWith(aside)) moveText(key, key.slice(aside.length));
  reloadPersistedStores();
}

const asideOf = (userId: string) => `terminal.aside.${userId.length}.${userId}.`;

function belongsToUser(key: string): boolean {
  return (STORE_KEY.test(key) && !SHARED_KEYS.has(key)) || key.startsWith(USER_MARK_PREFIX);
}

/** Removes first, so that a storage that is nearly full can still move its largest value. */
function moveText(from: string, to: string): void {
  const text = readText(from);
  if (text === null) return;
  writeText(from, null);
  if (!writeText(to, text)) writeText(from, text);
}
