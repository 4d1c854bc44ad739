import type { JournalPosition } from "../../state/server/journal-routes";
import type { Language } from "../../texts";
import { wallTime } from "../../texts/times";

const NONE = "—";

export interface JournalFormats {
  /** Day, month, hour and minute. */
  time(ms: number): string;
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
  const twoDigits = { day: "2-digit", month: "2-digit", hour: "2-digit", minute: "2-digit" } as const;
  const moment = new Intl.DateTimeFormat(locale, { ...twoDigits, timeZone: "UTC" });
  const decimal = new Intl.NumberFormat(locale, { maximumFractionDigits: 2 });
  const number = (value: number | null) => (value === null ? NONE : decimal.format(value));
  const formats: JournalFormats = {
    time: (ms) => {
      const shown = wallTime(ms);
      return isMoment(shown) ? moment.format(shown) : "";
    },
    number,
    amount: (result) => (result ? `${number(result.betrag)} ${result.waehrung}` : NONE),
  };
  made.set(locale, formats);
  return formats;
}

/** What a date can hold. */
const isMoment = (ms: number) => Math.abs(ms) <= 8.64e15;
