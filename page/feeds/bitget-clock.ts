import { ForeignClock } from "../state/when";
import { isValidSourceTime, numberOf } from "./numbers";

/**
 * Estimates the time on Bitget's clock. Requests and price streams all update it, so that a connection with delayed
 * messages can't distort it.
 */
export const bitgetClock = new ForeignClock();

export interface PriceAge {
  maxAgeMs: number;
  maxAheadMs: number;
}

/** Returns true if a price with the time `ts` is current. `sentAt` is when Bitget sent it, by Bitget's clock. */
export function isPriceOfNow(ts: number, sentAt: unknown, { maxAgeMs, maxAheadMs }: PriceAge): boolean {
  const sent = sentAt === undefined ? ts : numberOf(sentAt);
  if (!isValidSourceTime(ts) || !isValidSourceTime(sent) || ts - sent > maxAheadMs) return false;
  bitgetClock.hear(sent);
  return bitgetClock.ageOf(Math.min(ts, sent)) <= maxAgeMs;
}
