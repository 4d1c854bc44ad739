import { marketDigits } from "../../../feeds/use-known-accounts";
import type { SessionProfileResult } from "../../../indicators/profiles/session-profiles";
import type { Lookup } from "../../../texts";
import { formatPrice, formatShort } from "../../../ui/format";

export type ProfilMode = "tag" | "woche" | "sitzung" | "composite";

export interface SessionTexts {
  price(price: number): string;
  volume(volume: number): string;
  /** Returns the name of a profile, for example its day or its week. */
  name(profile: SessionProfileResult): string;
}

export function sessionTexts(t: Lookup, language: string, mode: ProfilMode, symbol: string): SessionTexts {
  const locale = language === "de" ? "de-CH" : "en-GB";
  const days = new Intl.DateTimeFormat(locale, { weekday: "short", day: "2-digit", month: "2-digit", timeZone: "UTC" });
  return {
    price: (price) => formatPrice(price, marketDigits(symbol, price)),
    volume: (volume) => formatShort(volume),
    name({ von }) {
      if (mode === "composite") return t("profil.composite");
      return mode === "woche" ? t("profil.kw", { kw: isoWeekNumber(von) }) : days.format(von * 1000);
    },
  };
}

const DAY = 86_400;

/** Returns the number of the week, in UTC. A week belongs to the year of its Thursday. */
export function isoWeekNumber(seconds: number): number {
  const day = Math.floor(seconds / DAY);
  const thursday = day - ((day + 3) % 7) + 3;
  const newYear = Date.UTC(new Date(thursday * DAY * 1000).getUTCFullYear(), 0, 1) / 1000 / DAY;
  return Math.floor((thursday - newYear) / 7) + 1;
}
