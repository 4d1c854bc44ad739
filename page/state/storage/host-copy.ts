import { KEPT_ELEMENT } from "../../../src/page-api/own-page";
import type { KeptText } from "../../../src/page-api/types";
import { endStorageFull, tellStorageFull } from "./storage-full";

type Texts = Record<string, string>;

/** Versions that knew no copy at the host wrote it at their end: since then the browser's entries are the newer ones. */
const LAST_WRITE = "terminal.last-write";
const AGAIN_MS = 5_000;

let isFull = false;
let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * On a full disk the browser's storage takes every change, and at the end loses it with much that lay there before. So the
 * host keeps a copy and hands it to each page within its document. `put` makes the browser's entries the same. Answers
 * whether there is a host.
 */
export function openHostCopy(put: (...entry: KeptText) => unknown): boolean {
  const place = globalThis.document?.getElementById(KEPT_ELEMENT);
  if (!place) return false;
  const kept: Texts | null = JSON.parse(place.textContent);
  place.remove();
  const here: Texts = { ...localStorage };
  const isNewerHere = !kept || (here[LAST_WRITE] !== undefined && here[LAST_WRITE] !== kept[LAST_WRITE]);
  if (!isNewerHere) for (const entry of changesBetween(here, kept)) put(...entry);
  // Also without any change: what the page before has changed may not be kept yet.
  void handToHost(isNewerHere ? changesBetween(kept ?? {}, here) : []);
  return true;
}

function changesBetween(from: Texts, to: Texts): KeptText[] {
  const gone = Object.keys(from).filter((key) => !Object.hasOwn(to, key));
  const changed = Object.entries(to).filter(([key, text]) => from[key] !== text);
  return [...gone.map((key): KeptText => [key, null]), ...changed];
}

/** The user hears of it for as long as it can't be kept, and no longer. */
export async function handToHost(changed: readonly KeptText[]): Promise<void> {
  const isKept = await window.terminal?.storage.keep(changed);
  if (isFull !== (isKept === false)) (isFull ? endStorageFull : tellStorageFull)();
  isFull = isKept === false;
  clearTimeout(timer);
  if (isFull) timer = setTimeout(handToHost, AGAIN_MS, []);
}
