import type { CalendarEvent } from "../events/calendar-window";
import type { Impact } from "../events/event-window";
import { localDateString } from "../events/local-dates";

interface CalendarDay {
  /** A date such as "2026-09-16". Empty for the events whose date isn't known. */
  date: string;
  events: CalendarEvent[];
}

/**
 * Returns the earliest events with this impact, grouped by day, but at most `most` events. `hasMore` is true if events
 * were left out.
 */
export function calendarDays(events: readonly CalendarEvent[], impact: Impact | "all", most: number) {
  const matching = events.filter((event) => impact === "all" || event.wirkung === impact).sort(byTime);
  const days = new Map<string, CalendarDay>();
  for (const event of matching.slice(0, most)) {
    const date = dateOf(event);
    const day = days.get(date) ?? { date, events: [] };
    day.events.push(event);
    days.set(date, day);
  }
  return { days: [...days.values()], hasMore: matching.length > most };
}

/**
 * Returns the local date of an event. If only the date is known, it isn't converted: local time could make it the day
 * before.
 */
function dateOf({ zeitUtc, zeitGenau }: CalendarEvent): string {
  if (zeitUtc === null) return "";
  return zeitGenau ? localDateString(new Date(zeitUtc)) : zeitUtc.slice(0, 10);
}

function byTime(a: CalendarEvent, b: CalendarEvent): number {
  if (a.zeitUtc === b.zeitUtc) return a.eventId.localeCompare(b.eventId);
  if (a.zeitUtc === null || b.zeitUtc === null) return a.zeitUtc === null ? 1 : -1;
  return a.zeitUtc < b.zeitUtc ? -1 : 1;
}

export interface Period {
  /** The first day. Null means today, so the period moves on by a day at midnight. */
  start: string | null;
  days: number;
}
