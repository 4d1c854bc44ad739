import { aheadOfUtc } from "./broker-clock";

export const HOUR = 3_600_000;
export const DAY = 24 * HOUR;

/** How lively each hour of a UTC day is; the day's moves and volume are spread by it. */
const HOURS = {
  forex: [5, 5, 5, 4, 4, 5, 8, 13, 14, 12, 10, 10, 13, 17, 18, 16, 13, 9, 7, 6, 5, 4, 3, 4],
  index: [4, 4, 4, 3, 3, 4, 6, 9, 9, 7, 6, 7, 10, 19, 21, 17, 13, 12, 13, 17, 9, 4, 3, 3],
  crypto: [10, 9, 8, 8, 7, 7, 8, 9, 9, 9, 9, 9, 11, 14, 15, 14, 12, 11, 10, 10, 9, 9, 8, 9],
};

/** Counted from New York's close: the hour of the day in which indices pause, and the first of the weekend. */
const INDEX_BREAK = 0;
const WEEKEND = 5 * 24;

export interface Calendar {
  /** 0 while the market is closed. */
  activity(hour: number): number;
  /** Counts the days on which a whole session is traded, so that no move is spent on closed ones. */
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
        // The clocks of New York change while it rests.
        const noon = Math.floor(hour / 24) * DAY + DAY / 2;
        const sinceClose = hour + aheadOfUtc("newYorkClose", noon) / HOUR;
        // Counted from a Monday.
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
