import { quietly } from "../quietly";
import { handToHost, openHostCopy } from "./host-copy";
import type { KeptKey } from "./kept";

/** The page's local storage, which may be full or forbidden: reads then give nothing and writes are dropped. */

const hasHost = quietly(() => openHostCopy(put)) ?? false;
let isHidden: ((key: string) => boolean) | null = null;

/** Hidden keys read as missing and can't be written; null shows all again. Answers whether any were hidden before. */
export function hideKeys(keys: typeof isHidden): boolean {
  const hadHidden = isHidden !== null;
  isHidden = keys;
  return hadHidden;
}

export function readText(key: string): string | null {
  if (isHidden?.(key)) return null;
  return quietly(() => localStorage.getItem(key)) ?? null;
}

/** Answers whether the text is stored now. Null removes the key. */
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

/** Calls back with the key of every value that is written. Answers how to stop. */
export function onWrite(listener: (key: string) => void): () => void {
  writeListeners.add(listener);
  return () => void writeListeners.delete(listener);
}

/** Undefined for a missing, unreadable or damaged value. */
export function readJson(key: string): unknown {
  return parseJson(readText(key) ?? "");
}

/** A stored list of texts, without whatever else stands there. */
export function readTexts(key: string): Set<string> {
  const stored = readJson(key);
  return new Set(Array.isArray(stored) ? stored.filter((entry) => typeof entry === "string") : []);
}

export function parseJson(text: string): unknown {
  // At the start most keys are missing, and for the place of a failure the engine would read all the page's code again.
  if (text === "") return undefined;
  return quietly(() => JSON.parse(text) as unknown);
}

/** As this version has named them, or another one. */
export function storedKeys(): KeptKey[] {
  const keyAt = (_: unknown, at: number) => localStorage.key(at) as KeptKey;
  return quietly(() => Array.from({ length: localStorage.length }, keyAt)) ?? [];
}
