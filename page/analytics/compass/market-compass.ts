import { isRecord } from "../../../src/page-api/is-record";

/** The server writes in two languages. */
export type CompassLanguage = "de" | "en";
type Words = Readonly<Record<CompassLanguage, string>>;

export interface CompassRow {
  schluessel: string;
  richtung: string;
  titel: Words;
  /** As it is shown. */
  wert: string;
  text: Words;
}

export interface Compass {
  /** When the data are from, as the server tells it. */
  standIso: string | null;
  zeilen: readonly CompassRow[];
  hinweise: readonly Words[];
}

/** "unknown": the server has no data on this coin. A text is the server's own. */
export type CompassAnswer = { compass: Compass } | { refused: "unknown" | "failed" | { text: string } };

/** An odd row costs only itself. */
export function readCompass(answer: unknown): CompassAnswer {
  const { ok, daten, error, hinweis } = isRecord(answer) ? answer : {};
  if (ok === true && isRecord(daten)) {
    const { standIso, zeilen, hinweise } = daten;
    return {
      compass: {
        standIso: typeof standIso === "string" ? standIso : null,
        zeilen: (Array.isArray(zeilen) ? zeilen : []).filter(isRow),
        hinweise: (Array.isArray(hinweise) ? hinweise : []).filter(isWords),
      },
    };
  }
  if (error === "symbol_unbekannt") return { refused: "unknown" };
  return { refused: typeof hinweis === "string" && hinweis ? { text: hinweis } : "failed" };
}

const isWords = (value: unknown): value is Words =>
  isRecord(value) && typeof value.de === "string" && typeof value.en === "string";

const isRow = (value: unknown): value is CompassRow =>
  isRecord(value) &&
  [value.schluessel, value.wert].every((text) => typeof text === "string") &&
  isWords(value.titel) &&
  isWords(value.text);
