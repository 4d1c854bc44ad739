import { readBase } from "./copy-base";
import { flushPersistedStores, reloadPersistedStores } from "./create-store";
import { joinValues } from "./join";
import { belongsToUser, holdsCommands, type KeptKey } from "./kept";
import { hideKeys, readJson, readText, storedKeys, writeText } from "./local-storage";
import { registeredCopies } from "./server-copies";
import { tellStorageFull } from "./storage-full";

const OWNER_KEY = "terminal.storage-owner";

/** The owner of the storage if the user is signed in, but the server didn't say who the user is. */
export const UNNAMED = "";

export function storageOwner(): string | null {
  return readText(OWNER_KEY);
}

/**
 * Switches the stores to this user's data. The previous user's data is stored under other keys, and is restored when
 * the previous user signs in again. Call this function before any view shows the new user. If the program ends during
 * the switch, the next call completes the switch.
 */
export function handStorageTo(userId: string): void {
  const owner = storageOwner();
  // Write the pending changes of the stores now. If another user's data is still hidden, these writes fail. After
  // `hideKeys(null)`, they would overwrite that data with the current user's changes.
  flushPersistedStores();
  const wasHidden = hideKeys(null);
  const hasOwn = storedKeys().some((key) => key.startsWith(asideOf(userId)));
  if (owner === userId && !hasOwn && !wasHidden) return;
  // In two cases, the present data becomes this user's data, and only the new owner must be stored:
  // - The data has no owner yet.
  // - The server hadn't said until now who the owner is, and this user has no data from an earlier sign-in.
  if (owner === null || (owner === UNNAMED && !hasOwn)) return void writeText(OWNER_KEY, userId);

  const bringAlong = owner === UNNAMED ? unnamedWork() : () => {};
  if (owner !== userId && !(putAside(owner) && writeText(OWNER_KEY, userId))) {
    // If there is no room to store the previous user's data under other keys, leave it in place, and hide it until that
    // user signs in again.
    bringBack(owner);
    hideKeys(belongsToUser);
    tellStorageFull();
  } else {
    bringBack(userId);
    bringCommandsAlong();
  }
  reloadPersistedStores();
  bringAlong();
  removeKeys(isUnnamedAside);
}

/**
 * Call at a new sign-in. Deletes data that was stored while the server hadn't said who the user is, because nobody can
 * tell any more whose data it is.
 */
export function endUnnamedStorage(): void {
  removeKeys(isUnnamedAside);
  if (storageOwner() !== UNNAMED) return;
  flushPersistedStores();
  removeKeys(belongsToUser);
  reloadPersistedStores();
}

/**
 * Remembers the changes that the user made before the server said who the user is. Returns a function that merges these
 * changes into the data from the user's earlier sign-ins. Call that function after the stores have loaded this data.
 */
function unnamedWork(): () => void {
  const joins = registeredCopies.map((copy) => {
    const base = readBase(copy);
    const ours = copy.read();
    return () => base !== undefined && copy.replace(copy.join(base, ours, copy.read()));
  });
  return () => {
    for (const join of joins) join();
  };
}

/** How deep stored commands are merged: the record itself, its state, and the commands in the state. */
const LEVELS = 3;

/**
 * Adds the commands that the user sent before the server said who the user is. Their outcome isn't known yet, so the
 * terminal must go on checking them.
 */
function bringCommandsAlong(): void {
  for (const aside of storedKeys().filter(isUnnamedAside)) {
    const key = aside.slice(asideOf(UNNAMED).length) as KeptKey;
    if (holdsCommands(key))
      writeText(key, JSON.stringify(joinValues(undefined, readJson(aside), readJson(key), LEVELS)));
  }
}

const asideOf = (userId: string) => `terminal.aside.${userId.length}.${userId}.` as const;

const isUnnamedAside = (key: string) => key.startsWith(asideOf(UNNAMED));

function putAside(userId: string): boolean {
  return storedKeys()
    .filter(belongsToUser)
    .every((key) => moveText(key, `${asideOf(userId)}${key}`));
}

function bringBack(userId: string): void {
  const aside = asideOf(userId);
  for (const key of storedKeys()) if (key.startsWith(aside)) moveText(key, key.slice(aside.length) as KeptKey);
}

function removeKeys(isMeant: (key: string) => boolean): void {
  for (const key of storedKeys()) if (isMeant(key)) writeText(key, null);
}

/** Writes the new key, then removes the old key. If the storage is too full for both, removes the old key first. */
function moveText(from: KeptKey, to: KeptKey): boolean {
  const text = readText(from);
  if (text === null || writeText(to, text)) return writeText(from, null);
  writeText(from, null);
  if (writeText(to, text)) return true;
  writeText(from, text);
  return false;
}
