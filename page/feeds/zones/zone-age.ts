import type { BookFrame, BookFramesAnswer } from "../../state/server/market-history-routes";
import type { LiquidityZone } from "./zone";

type MinuteFrame = Pick<BookFrame, "ts" | "b" | "a">;

const MINUTE_MS = 60_000;
/** A recorded order book contains a wall if it has at least this share of the wall's dollars at the same prices. */
const ZONE_STAND_SHARE = 0.5;
export const ZONE_STAND_MAX_MINUTES = 30;
const NEWEST_MAX_AGE_MS = 240_000;
/**
 * Recorded books are a minute apart. If a gap is longer than a minute plus this time, the age of a zone is counted only
 * from the end of the gap.
 */
const LATE_MS = 90_000;

/**
 * Returns for how many minutes without interruption a wall has existed, or null if that isn't known. `frames` are the
 * recorded books of each minute, the oldest first.
 */
export function zoneAgeMinutes(frames: readonly MinuteFrame[], zone: LiquidityZone, now: number): number | null {
  const { side, priceLow, priceHigh, notionalUsd } = zone;
  const newest = frames.at(-1);
  if ((side !== "bid" && side !== "ask") || !newest || now - newest.ts > NEWEST_MAX_AGE_MS) return null;
  let minutes = 0;
  let expected = newest.ts;
  for (let index = frames.length - 1; index >= 0 && minutes < ZONE_STAND_MAX_MINUTES; index--) {
    const frame = frames[index] as MinuteFrame;
    if (frame.ts < expected - LATE_MS) break;
    if (notionalWithin(frame[side === "bid" ? "b" : "a"], priceLow, priceHigh) < ZONE_STAND_SHARE * notionalUsd) break;
    minutes++;
    expected = frame.ts - MINUTE_MS;
  }
  return minutes;
}

function notionalWithin(levels: MinuteFrame["b"], low: number, high: number): number {
  let usd = 0;
  for (const [price, quantity] of levels) if (price >= low && price < high && quantity > 0) usd += price * quantity;
  return usd;
}

/** Returns when the minute that contains this time began. */
export const minuteOf = (ts: number): number => Math.floor(ts / MINUTE_MS) * MINUTE_MS;

/** Merges lists of order books into one list with one book per minute. Adds up the quantities at each price. */
export function mergeFramesPerMinute(lists: readonly (readonly MinuteFrame[])[]): MinuteFrame[] {
  const minutes = new Map<number, { b: Map<number, number>; a: Map<number, number> }>();
  for (const { ts, b, a } of lists.flat()) {
    const minute = minuteOf(ts);
    const sums = minutes.get(minute) ?? { b: new Map(), a: new Map() };
    minutes.set(minute, sums);
    for (const [price, quantity] of b) sums.b.set(price, (sums.b.get(price) ?? 0) + quantity);
    for (const [price, quantity] of a) sums.a.set(price, (sums.a.get(price) ?? 0) + quantity);
  }
  return [...minutes]
    .sort(([first], [second]) => first - second)
    .map(([ts, { b, a }]) => ({ ts, b: [...b], a: [...a] }));
}

/**
 * Returns only the books that include the most exchanges. In a book that lacks an exchange, a wall would look too
 * small, so the wall's age would be underestimated.
 */
export function framesWithMostSources<F extends { ts: number }>(
  frames: readonly F[],
  sourcesByTime: BookFramesAnswer["quellenJeTs"],
): readonly F[] {
  if (!sourcesByTime?.length) return frames;
  const counts = new Map(sourcesByTime.map(({ ts, quellen }) => [ts, quellen.length]));
  const most = Math.max(...counts.values());
  return frames.filter(({ ts }) => (counts.get(ts) ?? 0) === most);
}
