import type { BrokerClock } from "../types";

const HOUR = 3_600_000;
const inNewYork = new Intl.DateTimeFormat("en-US", { timeZone: "America/New_York", hour: "numeric", hourCycle: "h23" });
const byHour = new Map<number, number>();

/** When the clock showed this time, in ms. */
export const utcOf = (clock: BrokerClock, time: number): number =>
  time - aheadOfUtc(clock, time - aheadOfUtc(clock, time));

/** In ms, at an instant of UTC. */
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
