import type { BookFrame, BookFramesAnswer } from "../../state/server/market-history-routes";
import type { LiquidityZone } from "./zone";

type MinuteFrame = Pick<BookFrame, "ts" | "b" | "a">;

const MINUTE_MS = 60_000;
/** A zone stands in a frame that holds at least this share of its money there. */
const ZONE_STAND_SHARE = 0.5;
export const ZONE_STAND_MAX_MINUTES = 30;
const NEWEST_MAX_AGE_MS = 240_000;
/** How late a frame may be before the row counts as broken. */
const LATE_MS = 90_000;

/** For how many minutes without a break a wall has stood; null where nobody knows. Frames lie in the order of time. */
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

/** When the minute of a moment began. */
export const minuteOf = (ts: number): number => Math.floor(ts / MINUTE_MS) * MINUTE_MS;

/** One frame for each minute, with the quantities of all lists. */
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

/** A minute in which some exchange is missing would make every wall look younger. */
export function framesWithMostSources<F extends { ts: number }>(
  frames: readonly F[],
  sourcesByTime: BookFramesAnswer["quellenJeTs"],
): readonly F[] {
  if (!sourcesByTime?.length) return frames;
  const counts = new Map(sourcesByTime.map(({ ts, quellen }) => [ts, quellen.length]));
  const most = Math.max(...counts.values());
  return frames.filter(({ ts }) => (counts.get(ts) ?? 0) === most);
}
