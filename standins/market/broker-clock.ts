import type { BrokerClock } from "../types";

const HOUR = 3_600_000;
const inNewYork = new Intl.DateTimeFormat("en-US", { timeZone: "America/New_York", hour: "numeric", hourCycle: "h23" });
const byHour = new Map<number, number>();

/** Converts a time of the broker's clock to UTC, in ms. */
export const utcOf = (clock: BrokerClock, time: number): number =>
  time - aheadOfUtc(clock, time - aheadOfUtc(clock, time));

/** Returns how many ms the broker's clock is ahead of UTC at the UTC time `at`. */
export function aheadOfUtc(clock: BrokerClock, at: number): number {
  if (clock !== "newYorkClose") return clock * HOUR;
  const hour = Math.floor(at / HOUR);
  let ahead = byHour.get(hour);
  if (ahead === undefined) {
    ahead = ((Number(inNewYork.format(at)) + 7 - (hour % 24) + 48) % 24) * HOUR;
    byHour.set(hour, ahead);
  }
  return ahead;
}
