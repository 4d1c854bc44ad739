import { wallNow } from "../../state/when";

/**
 * This module works with dates such as "2026-09-16", in the computer's time zone, and with the periods that they cover.
 */

export const DAY_MS = 86_400_000;
/** The longest period that the server accepts, in days. */
export const MAX_DAYS = 90;

export interface TimeWindow {
  von: string;
  bis: string;
}

export function localDateString(date = new Date(wallNow())): string {
  const two = (part: number) => String(part).padStart(2, "0");
  return `${String(date.getFullYear()).padStart(4, "0")}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

export function isValidDateText(value: unknown): value is string {
  if (typeof value !== "string" || !/^\d{4}-\d\d-\d\d$/.test(value)) return false;
  const time = Date.parse(`${value}T00:00:00.000Z`);
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(value);
}

/** Returns `date` unchanged if it is invalid, or if `days` isn't a whole number. */
export function addDays(date: string, days: number): string {
  if (!isValidDateText(date) || !Number.isInteger(days)) return date;
  const moved = new Date(Date.parse(date) + days * DAY_MS);
  return Number.isNaN(moved.getTime()) ? date : moved.toISOString().slice(0, 10);
}

/** Returns a period of whole local days. A day has 23 or 25 hours when the clocks change. */
export function eventWindowFromDate(date: string, days: number): TimeWindow {
  if (!/^\d{4}-\d\d-\d\d$/.test(date) || !isDayCount(days)) throw new Error("invalid_event_window");
  if (!isValidDateText(date)) throw new Error("invalid_event_date");
  return {
    von: midnight(date).toISOString(),
    bis: new Date(midnight(addDays(date, days)).getTime() - 1).toISOString(),
  };
}

/** Returns the period of the last `days` days, which ends now. */
export function newsWindowFromDays(days: number, now: number): TimeWindow {
  if (!isDayCount(days) || !Number.isFinite(now)) throw new Error("invalid_news_window");
  return { von: new Date(now - days * DAY_MS).toISOString(), bis: new Date(now).toISOString() };
}

const isDayCount = (days: number) => Number.isInteger(days) && days >= 1 && days <= MAX_DAYS;

/** The string has no time zone, so it is parsed as local time. */
const midnight = (date: string) => new Date(`${date}T00:00:00`);
