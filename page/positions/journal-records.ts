import { isRecord, recordsOf } from "../../src/page-api/is-record";
import { finiteOrNull, textOrNull } from "../state/numbers";
import type {
  JournalAccount,
  JournalAnalysis,
  JournalKeyFigures,
  JournalNote,
  JournalPosition,
  JournalScreenshot,
} from "../state/server/journal-routes";

/** These functions read the server's answers about the journal. They skip invalid entries and return the others. */

/** Returns null if the answer isn't an analysis. */
export function readAnalysis(answer: unknown): JournalAnalysis | null {
  if (!isRecord(answer) || !Array.isArray(answer.positionen)) return null;
  return {
    positionen: recordsOf(answer.positionen).flatMap(readPosition),
    abgeschlossen: numberOrNull(answer.abgeschlossen) ?? 0,
    offen: numberOrNull(answer.offen) ?? 0,
    kennzahlen: recordsOf(answer.kennzahlen).map(readKeyFigures),
    standIso: textOrNull(answer.standIso),
    tabelle: answer.tabelle !== false,
  };
}

export const readAccounts = (answer: unknown): JournalAccount[] | null =>
  isRecord(answer) && answer.kind === "accounts" && Array.isArray(answer.accounts)
    ? recordsOf(answer.accounts).map(({ id, name, label }) => ({
        id: String(id),
        name: String(name),
        label: textOrNull(label),
      }))
    : null;

export const readScreenshots = (answer: unknown): JournalScreenshot[] | null =>
  listIn(answer, "bilder")?.map((entry) => ({
    id: textOf(entry.id),
    kontoId: textOf(entry.kontoId),
    symbol: textOf(entry.symbol),
    zeitMs: Number(entry.zeitMs),
    ereignis: textOf(entry.ereignis),
  })) ?? null;

export const readNotes = (answer: unknown): JournalNote[] | null =>
  listIn(answer, "notizen")?.map((entry) => ({
    id: textOf(entry.id),
    kontoId: textOf(entry.kontoId),
    quelle: textOf(entry.quelle),
    symbol: textOf(entry.symbol),
    positionKey: textOrNull(entry.positionKey),
    zeitMs: Number(entry.zeitMs),
    notiz: textOf(entry.notiz),
    tags: Array.isArray(entry.tags) ? entry.tags.filter((tag) => typeof tag === "string") : [],
  })) ?? null;

function readPosition(entry: Record<string, unknown>): JournalPosition | [] {
  const schluessel = textOf(entry.schluessel);
  if (schluessel === "") return [];
  const { ergebnis } = entry;
  const betrag = isRecord(ergebnis) ? numberOrNull(ergebnis.betrag) : null;
  return {
    schluessel,
    instrument: textOf(entry.instrument),
    richtung: textOf(entry.richtung),
    eroeffnetMs: Number(entry.eroeffnetMs ?? Number.NaN),
    geschlossenMs: numberOrNull(entry.geschlossenMs),
    ergebnis: betrag === null ? null : { betrag, waehrung: textOf((ergebnis as Record<string, unknown>).waehrung) },
    kontoId: textOf(entry.kontoId),
    quelle: textOf(entry.quelle),
  };
}

const readKeyFigures = (entry: Record<string, unknown>): JournalKeyFigures => ({
  waehrung: textOf(entry.waehrung),
  summe: numberOrNull(entry.summe),
  trefferquote: numberOrNull(entry.trefferquote),
  profitFaktor: typeof entry.profitFaktor === "string" ? entry.profitFaktor : finiteOrNull(entry.profitFaktor),
  maxDrawdown: numberOrNull(entry.maxDrawdown),
});

const listIn = (answer: unknown, field: string) =>
  isRecord(answer) && Array.isArray(answer[field]) ? recordsOf(answer[field]) : null;

const textOf = (value: unknown): string => (typeof value === "number" ? String(value) : (textOrNull(value) ?? ""));

/** Also accepts numbers as strings, because the server may send amounts, times and counts that way. */
const numberOrNull = (value: unknown): number | null =>
  typeof value === "string" && value.trim() !== "" ? finiteOrNull(Number(value)) : finiteOrNull(value);
