import type { BrokerClock } from "../types";
import { aheadOfUtc, utcOf } from "./broker-clock";
import { DAY, HOUR } from "./calendar";
import { type PricePath, SIZES as STORED_SIZES } from "./path";
import type { Node } from "./split";

const MINUTE = 60_000;
const WEEK = 7 * DAY;
/** The time from the epoch, a Thursday, to the first Monday. Weeks are counted from there. */
const MONDAY = 4 * DAY;

/** The length of a bar in ms. Months have no fixed length, so theirs is 0. */
const SIZES = {
  M1: MINUTE,
  M5: 5 * MINUTE,
  M15: 15 * MINUTE,
  M30: 30 * MINUTE,
  H1: HOUR,
  H4: 4 * HOUR,
  D1: DAY,
  W1: WEEK,
  MN: 0,
};
export type Timeframe = keyof typeof SIZES;
export const isTimeframe = (text: string): text is Timeframe => Object.hasOwn(SIZES, text);

/**
 * Calls `visit` for each bar of a timeframe, newest first, until `visit` returns false. Starts with the last bar that
 * opens at or before `to`. The bars' times, days and weeks follow the broker's clock.
 */
export function walkBars(
  path: PricePath,
  timeframe: Timeframe,
  to: number,
  now: number,
  clock: BrokerClock,
  visit: (start: number, bar: Node) => boolean,
): void {
  const size = SIZES[timeframe];
  const timeOf = (at: number) => at + aheadOfUtc(clock, at);
  let last = Number.POSITIVE_INFINITY;
  /**
   * Visits stored bars, newest first, with their times in the broker's time. When the broker's clock is set back in
   * autumn, one hour occurs twice. The earlier of these two hours is skipped.
   */
  const walk = (part: number, until: number, take: (time: number, bar: Node) => boolean) =>
    path.walkBack(part, until, now, (start, node) => {
      const time = timeOf(start);
      if (time >= last) return true;
      last = time;
      return take(time, node);
    });
  if (STORED_SIZES.includes(size) && (!clock || size <= HOUR)) {
    walk(size, to, visit);
    return;
  }

  // Bars of this size aren't stored, or they depend on the broker's clock. So build them from smaller bars, beginning
  // with the newest.
  const part = timeframe === "M30" ? SIZES.M15 : clock ? HOUR : DAY;
  let bucket = bucketStart(timeframe, timeOf(to));
  let whole: Node | undefined;
  let goesOn = true;
  walk(part, utcOf(clock, bucketEnd(timeframe, bucket)) - 1, (time, node) => {
    const own = bucketStart(timeframe, time);
    if (whole && own === bucket) {
      whole = [node[0], Math.max(node[1], whole[1]), Math.min(node[2], whole[2]), whole[3], node[4] + whole[4], 0];
      return true;
    }
    if (whole) goesOn = visit(bucket, whole);
    bucket = own;
    whole = node;
    return goesOn;
  });
  if (whole && goesOn) visit(bucket, whole);
}

/** Returns the start of the bar that contains `at`. Weeks begin on Monday, months on the first day. */
export function bucketStart(timeframe: Timeframe, at: number): number {
  if (timeframe === "MN") {
    const date = new Date(at);
    return Date.UTC(date.getUTCFullYear(), date.getUTCMonth(), 1);
  }
  const origin = timeframe === "W1" ? MONDAY : 0;
  return Math.floor((at - origin) / SIZES[timeframe]) * SIZES[timeframe] + origin;
}

export function bucketEnd(timeframe: Timeframe, start: number): number {
  if (timeframe !== "MN") return start + SIZES[timeframe];
  const date = new Date(start);
  return Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + 1, 1);
}
