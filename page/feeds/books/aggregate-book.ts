import { isRecord } from "../../../src/page-api/is-record";
import { addLevels, type BookMaps } from "./book-buckets";
import { parseDepthLevels } from "./depth-records";

/** How old a recorded book may be. The server records one book each minute. */
export const BOOK_FRAME_MAX_AGE_MS = 240_000;
const MAX_AHEAD_MS = 60_000;

/** Reads the server's combined order book of all exchanges, live or recorded. Returns null if the answer is invalid. */
export function parseGesamtbuch(answer: unknown): BookMaps | null {
  if (!isRecord(answer)) return null;
  return { bids: sumsOf(answer.b), asks: sumsOf(answer.a) };
}

export function isFreshBook(ts: unknown, now: number, maxAgeMs = BOOK_FRAME_MAX_AGE_MS): boolean {
  return typeof ts === "number" && Number.isFinite(ts) && now - ts <= maxAgeMs && ts <= now + MAX_AHEAD_MS;
}

/**
 * Returns what to do after a failed request for the live book. "aus": end the requests, because the user has no access
 * to the book. "ignorieren": just try again, because the connection was lost. "weiter": use the recorded books.
 */
export function gesamtbuchStatusAction(status: number | undefined): "aus" | "ignorieren" | "weiter" {
  if (status === 403) return "aus";
  return status === 0 ? "ignorieren" : "weiter";
}

function sumsOf(levels: unknown): ReadonlyMap<number, number> {
  const sums = new Map<number, number>();
  addLevels(sums, parseDepthLevels(levels));
  return sums;
}
