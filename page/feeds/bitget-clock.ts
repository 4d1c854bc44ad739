import { ForeignClock } from "../state/when";
import { isValidSourceTime, numberOf } from "./numbers";

/** Heard by all that comes from there, so that one late line doesn't pass for the clock. */
export const bitgetClock = new ForeignClock();

export interface PriceAge {
  maxAgeMs: number;
  maxAheadMs: number;
}

/** Whether a price of this time is one of now. `sentAt` is when the exchange sent it, by the same clock. */
export function isPriceOfNow(ts: number, sentAt: unknown, { maxAgeMs, maxAheadMs }: PriceAge): boolean {
  const sent = sentAt === undefined ? ts : numberOf(sentAt);
  if (!isValidSourceTime(ts) || !isValidSourceTime(sent) || ts - sent > maxAheadMs) return false;
  bitgetClock.hear(sent);
  return bitgetClock.ageOf(Math.min(ts, sent)) <= maxAgeMs;
}
