import { isRecord } from "../../../src/page-api/is-record";
import type { MtDeal } from "../types";
import { apiClient, soonOrFailed } from "./api-client";
import { Confirmed } from "./confirmed";
import { query } from "./crypto-routes";

/** The trading journal, which is stored on the server. All times are in ms. */

export interface JournalAccount {
  id: string;
  name: string;
  label: string | null;
}

export interface JournalPosition {
  /** The id that the server gave the position. */
  schluessel: string;
  instrument: string;
  /** Usually "long" or "short". The journal shows any other string unchanged. */
  richtung: string;
  eroeffnetMs: number;
  /** Null while the position is open. */
  geschlossenMs: number | null;
  ergebnis: { betrag: number; waehrung: string } | null;
  /** The account's id, sometimes followed by "|" and other text. `accountOf` returns the id alone. */
  kontoId: string;
  quelle: string;
}

export interface JournalKeyFigures {
  waehrung: string;
  summe: number | null;
  /** The share of winning trades, in percent. */
  trefferquote: number | null;
  profitFaktor: number | string | null;
  maxDrawdown: number | null;
}

export interface JournalAnalysis {
  positionen: readonly JournalPosition[];
  abgeschlossen: number;
  offen: number;
  /** One entry for each currency. */
  kennzahlen: readonly JournalKeyFigures[];
  standIso: string | null;
  /** False if the user has no journal yet. */
  tabelle: boolean;
}

/** A picture of a chart, taken when a position was opened or closed, or by hand. */
export interface JournalScreenshot {
  id: string;
  kontoId: string;
  symbol: string;
  zeitMs: number;
  /** Why the picture was taken: "offen" (position opened), "geschlossen" (position closed) or "manuell" (by hand). */
  ereignis: string;
}

export interface JournalNote {
  id: string;
  kontoId: string;
  quelle: string;
  symbol: string;
  /** Null if the note is about the symbol in general. */
  positionKey: string | null;
  zeitMs: number;
  notiz: string;
  /** The tags without their "#". */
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
  /** The picture in base64. */
  png: string;
}

/** A part of an account's list of deals, for one upload. An account without deals is uploaded as one empty part. */
export interface MtDealsPart {
  connectionId: string;
  plattform: string;
  /** How many days back the deals were read. */
  tage: number;
  total: number;
  truncated: boolean;
  /** A long list of deals is uploaded in several parts. This is the number of the part, starting at 1. */
  teil: number;
  teile: number;
  deals: readonly MtDeal[];
}

const JOURNAL = "/api/personal-journal";

/** The notes that were just added, by id. Null stands for a deleted note. */
const changedNotes = new Confirmed<(NewJournalNote & { id: unknown }) | null>();

/** Returns the answer with all notes that were just added, and without the deleted ones. */
const withChangedNotes = (account: string | undefined, asked: Promise<unknown>): Promise<unknown> =>
  changedNotes.addTo(asked, (answer, late) => {
    if (!isRecord(answer) || !Array.isArray(answer.notizen)) return answer;
    const added = [...late.values()].filter((note) => note !== null && (!account || note.kontoId === account));
    const others = answer.notizen.filter((note) => !(isRecord(note) && late.has(String(note.id))));
    // Put the newest note first, because it replaces the former notes of the same position.
    return { ...answer, notizen: [...added.reverse(), ...others] };
  });

/** The reads return `unknown`, so callers must check the data before they use it. */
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
    withChangedNotes(
      account,
      soonOrFailed(apiClient.get(`${JOURNAL}/notiz${query({ tage: String(days), konto: account })}`)),
    ),
  addNote: async (note: NewJournalNote) => {
    const answer = await apiClient.post<{ ok?: unknown; id?: unknown } | null>(`${JOURNAL}/notiz`, note);
    if (answer?.ok === true && answer.id) changedNotes.note(String(answer.id), { ...note, id: answer.id });
    return answer;
  },
  deleteNote: async (id: string) => {
    await apiClient.del(`${JOURNAL}/notiz${query({ id })}`);
    changedNotes.note(id, null);
  },
  addDeals: (part: MtDealsPart) => apiClient.post<{ abgelegt?: unknown } | null>(`${JOURNAL}/mt-deals`, part),
};

/** The time limit for requesting an analysis. It is long, because the server may have to analyse a year of trades. */
const SLOW_MS = 60_000;
