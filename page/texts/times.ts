import { currentLanguage } from ".";

const TWO = "2-digit" as const;
const NONE = "—";
const DAY = { day: TWO, month: TWO };
const MINUTES = { hour: TWO, minute: TWO };

/** Plain English would be American: the month first, and hours up to 12, beside dates that begin with the day. */
export const dateLocale = (): string => (currentLanguage() === "en" ? "en-GB" : currentLanguage());

/** Milliseconds, or a time as text; a dash for what is no time. */
type Time = number | string | null | undefined;

/** 24.12., 18:30 */
export const formatShortDateTime = (time: Time): string => inLanguage(time, { ...DAY, ...MINUTES });

/** 24.12.26, 18:30 */
export const formatDateTime = (time: Time): string => inLanguage(time, { year: TWO, ...DAY, ...MINUTES });

/** 18:30, and 24.12., 18:30 on any day but `today`, as `useToday` tells it: what is old may be days old. */
export const formatTimeOfDay = (time: Time, today: number, form: Intl.DateTimeFormatOptions = MINUTES): string =>
  inLanguage(time, new Date(time ?? Number.NaN).setHours(0, 0, 0, 0) === today ? form : { ...DAY, ...form });

/** The same to the second: 18:30:09. */
export const formatClockTime = (time: Time, today: number): string =>
  formatTimeOfDay(time, today, { ...MINUTES, second: TWO });

/**
 * A moment for a kept formatter of UTC, which then writes what the clock on the wall says. One that was made for the local
 * time goes on in that of its first day when the computer travels.
 */
export const wallTime = (ms: number): number => ms - new Date(ms).getTimezoneOffset() * 60_000;

const formatters = new Map<string, Intl.DateTimeFormat>();

/** A formatter costs more than all that it writes in a long list. */
function inLanguage(time: Time, form: Intl.DateTimeFormatOptions): string {
  const shown = new Date(wallTime(new Date(time ?? Number.NaN).getTime()));
  if (Number.isNaN(shown.getTime())) return NONE;
  const locale = dateLocale();
  const key = `${locale} ${Object.keys(form)}`;
  const formatter = formatters.get(key) ?? new Intl.DateTimeFormat(locale, { ...form, timeZone: "UTC" });
  formatters.set(key, formatter);
  return formatter.format(shown);
}
