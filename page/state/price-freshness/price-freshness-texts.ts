import type { PriceFreshness } from "./price-freshness";
import type { FreshnessState } from "./price-freshness-server";

export interface FreshnessTexts {
  kurz: string;
  detail: string;
}

type Table = Record<FreshnessState | "teils_zu" | "alter_stand", (age: string) => FreshnessTexts>;

const GERMAN: Table = {
  frisch: (age) => ({
    kurz: "Kurse werden aktualisiert",
    detail: `Letzter bestätigter Fortschritt der Kurszeit vor ${age}.`,
  }),
  teils_zu: (age) => ({
    kurz: "Offene Märkte aktuell",
    detail:
      `Letzter bestätigter Fortschritt der Kurszeit vor ${age}. ` +
      "Andere Märkte sind laut Handelskalender geschlossen.",
  }),
  still: (age) => ({
    kurz: "Kurse werden nicht aktualisiert",
    detail:
      `Seit ${age} kein bestätigter Fortschritt der Kurszeit, obwohl der Markt offen ist. ` +
      "Vor dem Handeln die Verbindung prüfen.",
  }),
  markt_zu: () => ({
    kurz: "Markt geschlossen",
    detail: "Laut Handelskalender ist der Markt geschlossen. Das ist kein Verbindungsfehler.",
  }),
  unbekannt: () => ({
    kurz: "Kursfrische noch unbestätigt",
    detail: "Eine Verbindung und eingehende Nachrichten allein beweisen noch keine laufenden Kurse.",
  }),
  alter_stand: () => ({
    kurz: "Kursprüfung nicht aktuell",
    detail:
      "Die letzte Prüfung ist veraltet oder der Abruf fehlgeschlagen. Konto- und Positionswerte bleiben erhalten.",
  }),
};

const ENGLISH: Table = {
  frisch: (age) => ({ kurz: "Prices updating", detail: `Last confirmed price-time progress: ${age} ago.` }),
  teils_zu: (age) => ({
    kurz: "Open markets updating",
    detail: `Last confirmed price-time progress: ${age} ago. Other markets are closed by the trading calendar.`,
  }),
  still: (age) => ({
    kurz: "Prices not updating",
    detail:
      `No confirmed price-time progress for ${age}, although the market is open. ` +
      "Check the connection before trading.",
  }),
  markt_zu: () => ({
    kurz: "Market closed",
    detail: "The trading calendar reports a closed market. This is not a connection failure.",
  }),
  unbekannt: () => ({
    kurz: "Price freshness unconfirmed",
    detail: "Connection and incoming messages alone do not prove that prices are updating.",
  }),
  alter_stand: () => ({
    kurz: "Price check unavailable",
    detail: "The last check is out of date or retrieval failed. Account and position values are retained.",
  }),
};

export function freshnessTexts({ zustand, alterS, grund }: PriceFreshness, english: boolean): FreshnessTexts {
  const table = english ? ENGLISH : GERMAN;
  return table[grund === "alter_stand" || grund === "teils_zu" ? grund : zustand](ageText(alterS));
}

export const ageText = (seconds: number | null): string => (seconds === null ? "" : `${Math.floor(seconds)} s`);

/** Returns true for English. All other languages get the German texts. */
export const readsEnglish = (language: string): boolean => language.startsWith("en");
