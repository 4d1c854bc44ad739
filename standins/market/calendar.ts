import { aheadOfUtc } from "./broker-clock";

export const HOUR = 3_600_000;
export const DAY = 24 * HOUR;

/**
 * How active trading is in each hour of a UTC day. The day's price moves and volume are distributed by these weights.
 */
const HOURS = {
  forex: [5, 5, 5, 4, 4, 5, 8, 13, 14, 12, 10, 10, 13, 17, 18, 16, 13, 9, 7, 6, 5, 4, 3, 4],
  index: [4, 4, 4, 3, 3, 4, 6, 9, 9, 7, 6, 7, 10, 19, 21, 17, 13, 12, 13, 17, 9, 4, 3, 3],
  crypto: [10, 9, 8, 8, 7, 7, 8, 9, 9, 9, 9, 9, 11, 14, 15, 14, 12, 11, 10, 10, 9, 9, 8, 9],
};

/**
 * Hours since the close in New York: index trading pauses in the first hour of each day, and the weekend begins after
 * five days.
 */
const INDEX_BREAK = 0;
const WEEKEND = 5 * 24;

export interface Calendar {
  /** Returns how active trading is in an hour, which is counted since the epoch. 0 means that the market is closed. */
  activity(hour: number): number;
  /** Returns the number of trading days up to `day`. Closed days don't count, so they don't move the price. */
  session(day: number): number;
  restsAtWeekends: boolean;
}

export function createCalendar(kind: string, alwaysOpen: boolean): Calendar {
  const hours = HOURS[kind === "crypto" ? "crypto" : kind === "index" ? "index" : "forex"];
  const restsAtWeekends = kind !== "crypto" && !alwaysOpen;
  return {
    restsAtWeekends,
    activity(hour) {
      if (restsAtWeekends) {
        // Use the offset at noon. New York's clocks change on a Sunday, while the market is closed.
        const noon = Math.floor(hour / 24) * DAY + DAY / 2;
        const sinceClose = hour + aheadOfUtc("newYorkClose", noon) / HOUR;
        // The epoch was a Thursday, so add three days to count the hours from a Monday.
        if ((sinceClose + 3 * 24) % 168 >= WEEKEND) return 0;
        if (kind === "index" && sinceClose % 24 === INDEX_BREAK) return 0;
      }
      return hours[hour % 24] ?? 1;
    },
    session(day) {
      if (!restsAtWeekends) return day;
      const week = Math.floor((day + 3) / 7);
      return week * 5 + Math.min(4, day + 3 - week * 7);
    },
  };
}
