import { readBase } from "./copy-base";
import { flushPersistedStores, reloadPersistedStores } from "./create-store";
import { belongsToUser, type KeptKey } from "./kept";
import { hideKeys, readText, storedKeys, writeText } from "./local-storage";
import { registeredCopies } from "./server-copies";
import { tellStorageFull } from "./storage-full";

const OWNER_KEY = "terminal.storage-owner";

/** Owns the stores after a sign-in for which the server could not say who it was. */
export const UNNAMED = "";

export function storageOwner(): string | null {
  return readText(OWNER_KEY);
}

/**
 * Makes the stores those of this user. What another user left, perhaps not uploaded yet, is put aside under his id
 * and comes back with him. To be called before any view learns of the new user. It may be cut short at any point: the
 * next call goes on from there.
 */
export function handStorageTo(userId: string): void {
  const owner = storageOwner();
  // What was changed while the stores were hidden is not the owner's: it is not written any more.
  flushPersistedStores();
  const wasHidden = hideKeys(null);
  const hasOwn = storedKeys().some((key) => key.startsWith(asideOf(userId)));
  if (owner === userId && !hasOwn && !wasHidden) return;
  // Never claimed before, or only by somebody without a name, who was this user then.
  if (owner === null || (owner === UNNAMED && !hasOwn)) return void writeText(OWNER_KEY, userId);

  const bringAlong = owner === UNNAMED ? unnamedWork() : () => {};
  if (owner !== userId && !(putAside(owner) && writeText(OWNER_KEY, userId))) {
    // No room: the former user's work stays where it is, and nobody else sees or changes it.
    bringBack(owner);
    hideKeys(belongsToUser);
    tellStorageFull();
  } else bringBack(userId);
  reloadPersistedStores();
  bringAlong();
  removeKeys(isUnnamedAside);
}

/** Somebody signs in anew. Whoever worked here without a name can't be told any more: his stores are nobody's. */
export function endUnnamedStorage(): void {
  removeKeys(isUnnamedAside);
  if (storageOwner() !== UNNAMED) return;
  flushPersistedStores();
  removeKeys(belongsToUser);
  reloadPersistedStores();
}

/** Answers what joins the lists that were changed before the server named the user with those he had here already. */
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

/** At no moment is the text nowhere, unless the storage has no room for it twice. */
function moveText(from: KeptKey, to: KeptKey): boolean {
  const text = readText(from);
  if (text === null || writeText(to, text)) return writeText(from, null);
  writeText(from, null);
  if (writeText(to, text)) return true;
  writeText(from, text);
  return false;
}
