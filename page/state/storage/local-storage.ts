import { quietly } from "../quietly";
import { handToHost, openHostCopy } from "./host-copy";
import type { KeptKey } from "./kept";

/** Access to localStorage. If it is forbidden, reads find nothing. If it is forbidden or full, writes return false. */

const hasHost = quietly(() => openHostCopy(put)) ?? false;
let isHidden: ((key: string) => boolean) | null = null;

/**
 * Hides the keys for which `keys` returns true: reads find nothing, and writes fail. Null shows all keys again. Returns
 * true if keys were hidden before this call.
 */
export function hideKeys(keys: typeof isHidden): boolean {
  const hadHidden = isHidden !== null;
  isHidden = keys;
  return hadHidden;
}

export function readText(key: string): string | null {
  if (isHidden?.(key)) return null;
  return quietly(() => localStorage.getItem(key)) ?? null;
}

/** Stores the text, or removes the key if `text` is null. Returns false if that failed. */
export function writeText(key: KeptKey, text: string | null): boolean {
  if (isHidden?.(key) || !put(key, text)) return false;
  if (hasHost) void handToHost([[key, text]]);
  for (const listener of writeListeners) listener(key);
  return true;
}

function put(key: string, text: string | null): boolean {
  const isStored = quietly(() => {
    if (text === null) localStorage.removeItem(key);
    else localStorage.setItem(key, text);
    return true;
  });
  return isStored === true;
}

const writeListeners = new Set<(key: string) => void>();

/** Calls `listener` with the key of every value that is written. Returns a function that ends the subscription. */
export function onWrite(listener: (key: string) => void): () => void {
  writeListeners.add(listener);
  return () => void writeListeners.delete(listener);
}

/** Returns undefined for a missing, unreadable or damaged value. */
export function readJson(key: string): unknown {
  return parseJson(readText(key) ?? "");
}

/** Reads a stored list of strings. Entries of other types are skipped. */
export function readTexts(key: string): Set<string> {
  const stored = readJson(key);
  return new Set(Array.isArray(stored) ? stored.filter((entry) => typeof entry === "string") : []);
}

export function parseJson(text: string): unknown {
  // Don't parse the empty text that stands for a missing key, because throwing the parser's error is slow.
  if (text === "") return undefined;
  return quietly(() => JSON.parse(text) as unknown);
}

/** Returns all keys in localStorage. Some may come from another version of the program. */
export function storedKeys(): KeptKey[] {
  const keyAt = (_: unknown, at: number) => localStorage.key(at) as KeptKey;
  return quietly(() => Array.from({ length: localStorage.length }, keyAt)) ?? [];
}
