import type { JournalPosition } from "../../state/server/journal-routes";
import type { Language } from "../../texts";
import { wallTime } from "../../texts/times";

const NONE = "—";

export interface JournalFormats {
  /** Day, month, hour and minute. */
  time(ms: number): string;
  clock(iso: string | null): string;
  /** At most two decimals. */
  number(value: number | null): string;
  amount(result: JournalPosition["ergebnis"]): string;
}

const made = new Map<string, JournalFormats>();

/** Made once for each language: a formatter costs more than all that it writes in a row. */
export function journalFormats(language: Language): JournalFormats {
  const locale = language === "de" ? "de-CH" : "en-GB";
  const known = made.get(locale);
  if (known) return known;
  const twoDigits = { hour: "2-digit", minute: "2-digit", timeZone: "UTC" } as const;
  const time = new Intl.DateTimeFormat(locale, { day: "2-digit", month: "2-digit", ...twoDigits });
  const clock = new Intl.DateTimeFormat(locale, twoDigits);
  const decimal = new Intl.NumberFormat(locale, { maximumFractionDigits: 2 });
  const written = (format: Intl.DateTimeFormat, ms: number) => {
    const shown = wallTime(ms);
    return isMoment(shown) ? format.format(shown) : "";
  };
  const number = (value: number | null) => (value === null ? NONE : decimal.format(value));
  const formats: JournalFormats = {
    time: (ms) => written(time, ms),
    clock: (iso) => written(clock, Date.parse(iso ?? "")),
    number,
    amount: (result) => (result ? `${number(result.betrag)} ${result.waehrung}` : NONE),
  };
  made.set(locale, formats);
  return formats;
}

/** What a date can hold. */
const isMoment = (ms: number) => Math.abs(ms) <= 8.64e15;
