import { isRecord, recordsOf } from "../../../src/page-api/is-record";
import { finiteOrNull, textOrNull } from "../../state/numbers";
import { parseKiScanner } from "./ki-scanner";
import type { KiDecision, KiLimit, KiPosition, KiReasons, KiTerminalStand } from "./ki-types";

export const EMPTY_KI_STAND: Readonly<KiTerminalStand> = {
  scanner: null,
  aktiv: false,
  konto: null,
  equity: null,
  startEquity: null,
  kurse: {},
  quellen: {},
  positionen: [],
  limits: [],
  geschlossen7T: [],
  letzteEntscheidung: null,
  entscheidungen: [],
  befehle: [],
  standIso: null,
};

/** Checks each field separately, so that an invalid field from the AI doesn't hide a position or the whole panel. */
export function readKiStand(answer: unknown): Readonly<KiTerminalStand> {
  if (!isRecord(answer) || answer.aktiv !== true) return EMPTY_KI_STAND;
  const { konto, letzteEntscheidung, geschlossen7T, befehle } = answer;
  return {
    scanner: parseKiScanner(answer.scanner),
    aktiv: true,
    konto: isRecord(konto)
      ? { ...konto, symbole: listOf(konto.symbole).filter((name) => typeof name === "string") }
      : null,
    equity: finiteOrNull(answer.equity),
    startEquity: finiteOrNull(answer.startEquity),
    kurse: entriesOf(answer.kurse, ({ kurs, alterSek }) => ({
      ...(finiteOrNull(kurs) !== null && { kurs: kurs as number }),
      alterSek: finiteOrNull(alterSek),
    })),
    quellen: entriesOf(answer.quellen, ({ grund }) => (typeof grund === "string" ? { grund } : {})),
    positionen: recordsOf(answer.positionen).flatMap(readPosition),
    limits: recordsOf(answer.limits).flatMap(readTrade),
    geschlossen7T: listOf(geschlossen7T),
    letzteEntscheidung: isRecord(letzteEntscheidung) ? { lage: textOrNull(letzteEntscheidung.lage) ?? "" } : null,
    entscheidungen: recordsOf(answer.entscheidungen).map(readDecision),
    befehle: listOf(befehle),
    standIso: textOrNull(answer.standIso),
  };
}

function readTrade(raw: Raw): KiLimit[] {
  const { symbol, richtung } = raw;
  if (typeof symbol !== "string" || (richtung !== "long" && richtung !== "short")) return [];
  return [{ symbol, richtung, ...numbersOf(raw, ["menge", "limitPreis", "sl", "tp"]) }];
}

function readPosition(raw: Raw): KiPosition[] {
  const id = textOrNull(raw.id) ?? finiteOrNull(raw.id)?.toString();
  if (!id) return [];
  return readTrade(raw).map(({ limitPreis: _, ...trade }) => ({
    id,
    ...trade,
    ...numbersOf(raw, ["entryPreis"]),
    ...textsOf(raw, ["begruendung", "eroeffnetIso", "datenQuelle", "modus"]),
    warum: isRecord(raw.warum) ? readReasons(raw.warum) : null,
  }));
}

function readReasons(raw: Raw): KiReasons {
  const figures = isRecord(raw.kennzahlen) ? raw.kennzahlen : {};
  const rules = isRecord(raw.regeln) ? raw.regeln : {};
  return {
    ...textsOf(raw, ["zeitIso", "slot", "begruendung", "lage", "taktArt"]),
    ...numbersOf(raw, ["vertrauen"]),
    kennzahlen: {
      ...textsOf(figures, ["trend", "trendD1", "trendH4", "newsSperreBis", "marktHinweis"]),
      ...numbersOf(figures, ["atrMinSlPct", "kurs", "levelAnzahl"]),
      ...choicesOf(figures, ["sessionOffen"]),
    },
    regeln: {
      ...textsOf(rules, ["richtungsFilter"]),
      ...choicesOf(rules, ["hedgeErlaubt", "newsHandel"]),
      ...numbersOf(rules, ["minVertrauen", "atrFaktor"]),
    },
  };
}

const readDecision = (raw: Raw): KiDecision => ({
  ...textsOf(raw, ["zeitIso", "slot"]),
  eintraege: recordsOf(raw.eintraege).flatMap((entry) =>
    typeof entry.symbol === "string"
      ? [
          {
            symbol: entry.symbol,
            ...textsOf(entry, ["aktion", "richtung", "begruendung"]),
            ...numbersOf(entry, ["vertrauen"]),
          },
        ]
      : [],
  ),
});

type Raw = Record<string, unknown>;

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

const entriesOf = <T>(value: unknown, read: (entry: Raw) => T): Record<string, T> =>
  Object.fromEntries(
    Object.entries(isRecord(value) ? value : {}).flatMap(([name, entry]) =>
      isRecord(entry) ? [[name, read(entry)]] : [],
    ),
  );

/** Returns a function that applies `read` to the named fields of a record. `read` returns null for an invalid value. */
const fieldsOf =
  <V>(read: (value: unknown) => V | null) =>
  <N extends string>(raw: Raw, names: readonly N[]): Record<N, V | null> =>
    Object.fromEntries(names.map((name) => [name, read(raw[name])])) as Record<N, V | null>;

const textsOf = fieldsOf(textOrNull);
const numbersOf = fieldsOf(finiteOrNull);
const choicesOf = fieldsOf((value) => (typeof value === "boolean" ? value : null));
