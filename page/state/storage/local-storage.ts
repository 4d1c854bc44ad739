import type { KeptKey } from "./kept";

/** The page's local storage, which may be full or forbidden: reads then give nothing and writes are dropped. */

let isHidden: ((key: string) => boolean) | null = null;

/** What waits for room on the disk; null for what is to be removed. */
const waiting = new Map<string, string | null>();
let isHeld = false;

/**
 * On a full disk the browser's storage takes every text all the same, and after some failures throws away all that lay
 * there, of every user. So nothing but orders under way is given to it before there is room again, or the page ends.
 */
export function holdWrites(): void {
  isHeld = true;
}

export function releaseWrites(): void {
  isHeld = false;
  for (const [key, text] of waiting) if (put(key, text)) waiting.delete(key);
}

/** Hidden keys read as missing and can't be written; null shows all again. Answers whether any were hidden before. */
export function hideKeys(keys: typeof isHidden): boolean {
  const hadHidden = isHidden !== null;
  isHidden = keys;
  return hadHidden;
}

export function readText(key: string): string | null {
  if (isHidden?.(key)) return null;
  const held = waiting.get(key);
  return held === undefined ? (attempt(() => localStorage.getItem(key)) ?? null) : held;
}

/** Answers whether the text is stored now. Null removes the key. What is urgent must outlive a crash of the page. */
export function writeText(key: KeptKey, text: string | null, isUrgent = false): boolean {
  if (isHidden?.(key)) return false;
  if (isHeld && !isUrgent) waiting.set(key, text);
  else if (put(key, text)) waiting.delete(key);
  else return false;
  for (const listener of writeListeners) listener(key);
  return true;
}

function put(key: string, text: string | null): boolean {
  const isStored = attempt(() => {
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

export function parseJson(text: string): unknown {
  // At the start most keys are missing, and for the place of a failure the engine would read all the page's code again.
  if (text === "") return undefined;
  return attempt(() => JSON.parse(text) as unknown);
}

/** As this version has named them, or another one. */
export function storedKeys(): KeptKey[] {
  const keyAt = (_: unknown, at: number) => localStorage.key(at) as KeptKey;
  const keys = attempt(() => Array.from({ length: localStorage.length }, keyAt)) ?? [];
  return waiting.size === 0
    ? keys
    : ([...new Set([...keys, ...waiting.keys()])] as KeptKey[]).filter((key) => waiting.get(key) !== null);
}

/** The browser begins another journal after 64 KB. */
const FILLER = { key: "terminal.after-full-disk", size: 100_000, keptMs: 5_000 };

/**
 * For after a full disk: what was written meanwhile isn't there, and where the storage's journal broke off, the next start
 * reads nothing that was written behind it. All of it, written once more, fills that journal, and is kept in a new one.
 */
export function writeAllAnew(): void {
  for (const key of storedKeys()) {
    const text = attempt(() => localStorage.getItem(key));
    // The same text would be no change.
    for (const next of typeof text === "string" ? [`${text} `, text] : [])
      attempt(() => localStorage.setItem(key, next));
  }
  attempt(() => localStorage.setItem(FILLER.key, "-".repeat(FILLER.size)));
  setTimeout(() => attempt(() => localStorage.removeItem(FILLER.key)), FILLER.keptMs);
}

function attempt<T>(action: () => T): T | undefined {
  try {
    return action();
  } catch {
    return undefined;
  }
}
