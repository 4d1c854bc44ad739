import { KEPT_ELEMENT } from "../../../src/page-api/own-page";
import type { KeptText } from "../../../src/page-api/types";
import { endStorageFull, tellStorageFull } from "./storage-full";

type Texts = Record<string, string>;

/**
 * Earlier versions of the program changed this localStorage entry at each exit, but didn't update the main process's
 * copy of localStorage. So if the entry differs from the copy, an earlier version has run since the copy was written,
 * and localStorage is newer than the copy.
 */
const LAST_WRITE = "terminal.last-write";
const AGAIN_MS = 5_000;

let isFull = false;
let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * Compares localStorage with the main process's copy when the page starts, and replaces the older one with the newer.
 * The copy is needed because the browser can lose stored data when the disk is full. The main process puts the copy
 * into the page's document. Returns false if the page runs without a main process.
 */
export function openHostCopy(put: (...entry: KeptText) => unknown): boolean {
  const place = globalThis.document?.getElementById(KEPT_ELEMENT);
  if (!place) return false;
  const kept: Texts | null = JSON.parse(place.textContent);
  place.remove();
  const here: Texts = { ...localStorage };
  const isNewerHere = !kept || (here[LAST_WRITE] !== undefined && here[LAST_WRITE] !== kept[LAST_WRITE]);
  if (!isNewerHere) for (const entry of changesBetween(here, kept)) put(...entry);
  // Call this even without changes, because changes from before a reload may not be on the disk yet.
  void handToHost(isNewerHere ? changesBetween(kept ?? {}, here) : []);
  return true;
}

function changesBetween(from: Texts, to: Texts): KeptText[] {
  const gone = Object.keys(from).filter((key) => !Object.hasOwn(to, key));
  const changed = Object.entries(to).filter(([key, text]) => from[key] !== text);
  return [...gone.map((key): KeptText => [key, null]), ...changed];
}

/**
 * Sends changes to the main process, which writes them to the disk. While the disk is full, shows a message, and sends
 * an empty list every few seconds: the main process remembers all changes, and then tries to write them again.
 */
export async function handToHost(changed: readonly KeptText[]): Promise<void> {
  const isKept = await window.terminal?.storage.keep(changed);
  if (isFull !== (isKept === false)) (isFull ? endStorageFull : tellStorageFull)();
  isFull = isKept === false;
  clearTimeout(timer);
  if (isFull) timer = setTimeout(handToHost, AGAIN_MS, []);
}
