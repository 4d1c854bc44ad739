import { isRecord } from "../../../src/page-api/is-record";
import { addLevels, type BookMaps } from "./book-buckets";
import { parseDepthLevels } from "./depth-records";

/** How old a recorded book may be that stands for a minute. */
export const BOOK_FRAME_MAX_AGE_MS = 240_000;
const MAX_AHEAD_MS = 60_000;

/** The server's book over all exchanges, live or recorded; null for no answer. */
export function parseGesamtbuch(answer: unknown): BookMaps | null {
  if (!isRecord(answer)) return null;
  return { bids: sumsOf(answer.b), asks: sumsOf(answer.a) };
}

export function isFreshBook(ts: unknown, now: number, maxAgeMs = BOOK_FRAME_MAX_AGE_MS): boolean {
  return typeof ts === "number" && Number.isFinite(ts) && now - ts <= maxAgeMs && ts <= now + MAX_AHEAD_MS;
}

/** What a failed request for it means: it is not for this user, it says nothing, or there may be another way. */
export function gesamtbuchStatusAction(status: number | undefined): "aus" | "ignorieren" | "weiter" {
  if (status === 403) return "aus";
  return status === 0 ? "ignorieren" : "weiter";
}

function sumsOf(levels: unknown): ReadonlyMap<number, number> {
  const sums = new Map<number, number>();
  addLevels(sums, parseDepthLevels(levels));
  return sums;
}
