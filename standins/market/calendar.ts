import { aheadOfUtc } from "./broker-clock";
import { isHoliday } from "./holidays";
import type { Listing } from "./listings";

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
 * In which hours of each day a market is open, from the first hour to before the last. Hour 0 begins with the close in
 * New York, at 17:00. German shares are traded from 9:00 to 18:00 in Germany, but an hour earlier or later while only
 * one of the two countries has summer time.
 */
const OPENING_HOURS = { index: [1, 24], german: [10, 19], american: [16, 23], none: [0, 24] } as const;
/** The weekend begins after this many hours of the week. The week begins on Sunday at 17:00 in New York. */
const WEEKEND = 5 * 24;

export interface Calendar {
  /** Returns how active trading is in an hour, or 0 if the market is closed. `hour` is counted since the epoch. */
  activity(hour: number): number;
  /**
   * Returns the consecutive number of a trading day. `day` is the number of days since the epoch. If the market closes
   * at weekends, Saturday and Sunday have the same number as the Friday before. Holidays have their own numbers, so the
   * price moves on meanwhile, and the market then opens with a gap.
   */
  session(day: number): number;
  restsAtWeekends: boolean;
}

export function createCalendar(
  { kind, exchange = "none" }: Pick<Listing, "kind" | "exchange">,
  alwaysOpen: boolean,
): Calendar {
  const hours = HOURS[kind === "crypto" ? "crypto" : kind === "index" || kind === "share" ? "index" : "forex"];
  const [opens, closes] = OPENING_HOURS[kind === "index" ? "index" : exchange];
  const restsAtWeekends = kind !== "crypto" && !alwaysOpen;
  const holidays = new Map<number, boolean>();
  /** Caches the results, because the market asks for each hour of each day. */
  const isClosedOn = (day: number) => {
    const isClosed = holidays.get(day) ?? isHoliday(exchange, day);
    holidays.set(day, isClosed);
    return isClosed;
  };
  return {
    restsAtWeekends,
    activity(hour) {
      if (restsAtWeekends) {
        // New York's clocks change only on Sunday mornings, while the market is closed. So the offset at noon is right
        // for all trading hours of the day.
        const noon = Math.floor(hour / 24) * DAY + DAY / 2;
        const sinceClose = hour + aheadOfUtc("newYorkClose", noon) / HOUR;
        // The epoch was a Thursday, so add three days to count the hours from a Monday.
        if ((sinceClose + 3 * 24) % 168 >= WEEKEND) return 0;
        const hourOfDay = sinceClose % 24;
        if (hourOfDay < opens || hourOfDay >= closes || isClosedOn(Math.floor(sinceClose / 24))) return 0;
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
