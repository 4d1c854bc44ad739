import { isInstant } from "./checks";

interface EventTime {
  utc: string;
  local: string;
  /** For example "Europe/Zurich". */
  zone: string;
}

const MINUTES: Intl.DateTimeFormatOptions = {
  year: "numeric",
  month: "2-digit",
  day: "2-digit",
  hour: "2-digit",
  minute: "2-digit",
  hourCycle: "h23",
};

export function formatEventTime(stamp: string | null, locale: string, zone: string): EventTime | null {
  if (!isInstant(stamp)) return null;
  const time = Date.parse(stamp);
  return {
    utc: `${formatIn(locale, "UTC", MINUTES).format(time)} UTC`,
    local: formatIn(locale, zone, { ...MINUTES, timeZoneName: "shortOffset" }).format(time),
    zone,
  };
}

/** Formats a time in UTC and in local time, with seconds, because the exact age of a figure can matter. */
export function formatTimeNote(stamp: string, locale: string): string {
  const zone = systemZone();
  const style: Intl.DateTimeFormatOptions = { dateStyle: "short", timeStyle: "medium" };
  const inZone = (name: string) => formatIn(locale, name, style).format(Date.parse(stamp));
  return `${inZone("UTC")} UTC · ${inZone(zone)} (${zone})`;
}

/** Returns the computer's time zone. The result isn't cached, because the time zone changes when the user travels. */
export const systemZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone;

const formats = new Map<string, Intl.DateTimeFormat>();

/** Returns a cached formatter, because creating a formatter is a hundred times slower than using it. */
function formatIn(locale: string, timeZone: string, options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const key = `${locale} ${timeZone} ${Object.keys(options)}`;
  let format = formats.get(key);
  if (!format) {
    format = new Intl.DateTimeFormat(locale, { ...options, timeZone });
    formats.set(key, format);
  }
  return format;
}
