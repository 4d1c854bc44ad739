import { isRecord } from "../../../src/page-api/is-record";

/** The server sends each text in these two languages. */
export type CompassLanguage = "de" | "en";
type Words = Readonly<Record<CompassLanguage, string>>;

export interface CompassRow {
  schluessel: string;
  richtung: string;
  titel: Words;
  /** The formatted value. */
  wert: string;
  text: Words;
}

export interface Compass {
  /** When the server determined the values in `zeilen`, as an ISO string. Null if the server didn't say when. */
  standIso: string | null;
  zeilen: readonly CompassRow[];
  hinweise: readonly Words[];
}

/**
 * `refused` says why there is no compass. "unknown": the server has no data for the coin. `text`: the reason in the
 * server's words.
 */
export type CompassAnswer = { compass: Compass } | { refused: "unknown" | "failed" | { text: string } };

/** Parses the server's answer. Rows that can't be read are left out. */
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
