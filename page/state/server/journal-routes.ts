import type { MtDeal } from "../types";
import { apiClient, soonOrFailed } from "./api-client";
import { query } from "./crypto-routes";

/** The records of the trading journal, which the server keeps. Times are in ms. */

export interface JournalAccount {
  id: string;
  name: string;
  label: string | null;
}

export interface JournalPosition {
  /** The server's key of the position. */
  schluessel: string;
  instrument: string;
  /** "long", "short" or another text. */
  richtung: string;
  eroeffnetMs: number;
  /** Null while it is open. */
  geschlossenMs: number | null;
  ergebnis: { betrag: number; waehrung: string } | null;
  /** Only what stands before a vertical bar names the account. */
  kontoId: string;
  quelle: string;
}

export interface JournalKeyFigures {
  waehrung: string;
  summe: number | null;
  /** In percent. */
  trefferquote: number | null;
  profitFaktor: number | string | null;
  maxDrawdown: number | null;
}

export interface JournalAnalysis {
  positionen: readonly JournalPosition[];
  abgeschlossen: number;
  offen: number;
  /** One for each currency. */
  kennzahlen: readonly JournalKeyFigures[];
  standIso: string | null;
  /** False when the user has no journal yet. */
  tabelle: boolean;
}

/** A chart at the moment when a position was opened or closed. */
export interface JournalScreenshot {
  id: string;
  kontoId: string;
  symbol: string;
  zeitMs: number;
  /** "offen", "geschlossen" or "manuell". */
  ereignis: string;
}

export interface JournalNote {
  id: string;
  kontoId: string;
  quelle: string;
  symbol: string;
  /** Null for a note about the symbol. */
  positionKey: string | null;
  zeitMs: number;
  notiz: string;
  /** Without the "#". */
  tags: readonly string[];
}

export interface NewJournalNote extends Omit<JournalNote, "id" | "positionKey"> {
  positionKey?: string | undefined;
}

export interface NewJournalScreenshot {
  quelle: string;
  kontoId: string;
  symbol: string;
  seite: string;
  ereignis: "offen" | "geschlossen";
  positionKey: string;
  zeitMs: number;
  breite: number;
  hoehe: number;
  /** As base64. */
  png: string;
}

/** One upload of closed deals; an account without any is told with an empty one. */
export interface MtDealsPart {
  connectionId: string;
  plattform: string;
  /** The days that were read. */
  tage: number;
  total: number;
  truncated: boolean;
  /** From 1. */
  teil: number;
  teile: number;
  deals: readonly MtDeal[];
}

const JOURNAL = "/api/personal-journal";

/** What was asked for comes as `unknown`: a view reads what is usable of it. */
export const journalApi = {
  accounts: () => soonOrFailed(apiClient.get(JOURNAL)),
  analysis: (account: string, days: number) =>
    soonOrFailed(apiClient.get(`${JOURNAL}/analyse${query({ konten: account, tage: String(days) })}`), SLOW_MS),
  screenshots: (days: number, account?: string) =>
    soonOrFailed(apiClient.get(`${JOURNAL}/screenshot${query({ tage: String(days), konto: account })}`)),
  screenshot: (id: string) => apiClient.get(`${JOURNAL}/screenshot${query({ id })}`),
  addScreenshot: (screenshot: NewJournalScreenshot) =>
    apiClient.post<{ id?: unknown } | null>(`${JOURNAL}/screenshot`, screenshot),
  notes: (days: number, account?: string) =>
    soonOrFailed(apiClient.get(`${JOURNAL}/notiz${query({ tage: String(days), konto: account })}`)),
  addNote: (note: NewJournalNote) => apiClient.post<{ ok?: unknown; id?: unknown } | null>(`${JOURNAL}/notiz`, note),
  deleteNote: (id: string) => apiClient.del(`${JOURNAL}/notiz${query({ id })}`),
  addDeals: (part: MtDealsPart) => apiClient.post<{ abgelegt?: unknown } | null>(`${JOURNAL}/mt-deals`, part),
};

/** A year of trades takes the server its time. */
const SLOW_MS = 60_000;
