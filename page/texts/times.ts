import { currentLanguage } from ".";

const TWO = "2-digit" as const;
const NONE = "—";
const DAY = { day: TWO, month: TWO };
const MINUTES = { hour: TWO, minute: TWO };

/** Returns the locale for dates. "en" alone would mean American dates, with the month first and hours up to 12. */
export const dateLocale = (): string => (currentLanguage() === "en" ? "en-GB" : currentLanguage());

/** A time in ms or as a date string. Null and invalid times are shown as a dash. */
type Time = number | string | null | undefined;

/** Returns a text such as "24.12., 18:30". */
export const formatShortDateTime = (time: Time): string => inLanguage(time, { ...DAY, ...MINUTES });

/** Returns a text such as "24.12.26, 18:30". */
export const formatDateTime = (time: Time): string => inLanguage(time, { year: TWO, ...DAY, ...MINUTES });

/** Returns a text such as "24.12., 18:30" for the time of a bar in seconds, by the same clock as the chart's time axis. */
export const formatAxisTime = (time: number): string => written(new Date(time * 1000), { ...DAY, ...MINUTES });

/** Returns a text such as "18:30", or "24.12., 18:30" if the time isn't on the day `today` (see `useToday`). */
export const formatTimeOfDay = (time: Time, today: number, form: Intl.DateTimeFormatOptions = MINUTES): string =>
  inLanguage(time, new Date(time ?? Number.NaN).setHours(0, 0, 0, 0) === today ? form : { ...DAY, ...form });

/** Works like `formatTimeOfDay`, but with seconds: "18:30:09". */
export const formatClockTime = (time: Time, today: number): string =>
  formatTimeOfDay(time, today, { ...MINUTES, second: TWO });

/**
 * Shifts a time so that a formatter for UTC writes the local time. Use this for stored formatters, because a formatter
 * for local time would keep its first time zone, even after the user has travelled to another one.
 */
export const wallTime = (ms: number): number => ms - new Date(ms).getTimezoneOffset() * 60_000;

const formatters = new Map<string, Intl.DateTimeFormat>();

const inLanguage = (time: Time, form: Intl.DateTimeFormatOptions): string =>
  written(new Date(wallTime(new Date(time ?? Number.NaN).getTime())), form);

/**
 * Writes the UTC time of `shown` in the current language. Stores the formatters, because creating one is much slower
 * than using it.
 */
function written(shown: Date, form: Intl.DateTimeFormatOptions): string {
  if (Number.isNaN(shown.getTime())) return NONE;
  const locale = dateLocale();
  const key = `${locale} ${Object.keys(form)}`;
  const formatter = formatters.get(key) ?? new Intl.DateTimeFormat(locale, { ...form, timeZone: "UTC" });
  formatters.set(key, formatter);
  return formatter.format(shown);
}
