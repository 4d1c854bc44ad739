/** The page's local storage, which may be full or forbidden: reads then give nothing and writes are dropped. */

let isHidden: ((key: string) => boolean) | null = null;

/** Hidden keys read as missing and can't be written; null shows all again. Answers whether any were hidden before. */
export function hideKeys(keys: typeof isHidden): boolean {
  const hadHidden = isHidden !== null;
  isHidden = keys;
  return hadHidden;
}

export function readText(key: string): string | null {
  if (isHidden?.(key)) return null;
  return attempt(() => localStorage.getItem(key)) ?? null;
}

/** Answers whether the text is stored now. Null removes the key. */
export function writeText(key: string, text: string | null): boolean {
  if (isHidden?.(key)) return false;
  const isStored = attempt(() => {
    if (text === null) localStorage.removeItem(key);
    else localStorage.setItem(key, text);
    return true;
  });
  if (!isStored) return false;
  tellWritten(key);
  return true;
}

const writeListeners = new Set<(key: string) => void>();

export function tellWritten(key: string): void {
  for (const listener of writeListeners) listener(key);
}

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

export function storedKeys(): string[] {
  return attempt(() => Array.from({ length: localStorage.length }, (_, at) => localStorage.key(at) ?? "")) ?? [];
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
