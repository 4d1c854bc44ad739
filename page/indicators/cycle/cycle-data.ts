import { isRecord, recordsOf } from "../../../src/page-api/is-record";
import { finiteOrNull, positiveOrNull, textOrNull } from "../../state/numbers";

export const CYCLE_PATH = "/api/public/daten/zyklus";

export interface CycleEvent {
  /** The time in UTC seconds. */
  t: number;
  datum: string;
  /** True if the event is in the future and its exact day isn't known yet. */
  geschaetzt: boolean;
}

/** The server's data about Bitcoin's four-year cycle. */
export interface CycleData {
  halvings: readonly CycleEvent[];
  usWahlen: readonly CycleEvent[];
  /** The highest price of each cycle. While a cycle is running (`laufend`), its high can still change. */
  hochs: readonly { t: number; preis: number; laufend: boolean }[];
  /**
   * The growth channel: ln(price) = a + b × ln(days since the first block). `lage` says where today's price lies
   * between the lower edge (0) and the upper edge (1).
   */
  kanal: { a: number; b: number; lage: number | null } | null;
  /** The lower edge, the middle and the upper edge of the growth channel in the newest week. */
  woche: { unten: number; mitte: number; oben: number } | null;
  tagNachHalving: number | null;
  /** The distance from the all-time high in percent. Negative if the price is below the high. */
  abstandAthPct: number | null;
}

/** Reads the server's answer and leaves out invalid entries. Throws if the answer contains no data. */
export function readCycle(answer: unknown): CycleData {
  if (!isRecord(answer) || answer.ok !== true || !isRecord(answer.daten)) throw new Error("no cycle in the answer");
  const { halvings, usWahlen, zyklen, kanal, wochen, aktuell } = answer.daten;
  const now = isRecord(aktuell) ? aktuell : {};
  return {
    halvings: recordsOf(halvings).flatMap(readEvent),
    usWahlen: recordsOf(usWahlen).flatMap(readEvent),
    hochs: recordsOf(zyklen).flatMap(readHigh),
    kanal: readChannel(kanal),
    woche: readWeek(recordsOf(wochen).at(-1)),
    tagNachHalving: finiteOrNull(now.tagNachHalving),
    abstandAthPct: finiteOrNull(now.abstandAthPct),
  };
}

function readEvent({ t, datum, geschaetzt }: Record<string, unknown>): CycleEvent[] {
  const time = positiveOrNull(t);
  return time === null ? [] : [{ t: time, datum: textOrNull(datum) ?? "", geschaetzt: geschaetzt === true }];
}

function readHigh({ ath, laufend }: Record<string, unknown>): CycleData["hochs"][number][] {
  if (!isRecord(ath)) return [];
  const t = Date.parse(`${ath.datum}T00:00:00Z`) / 1000;
  const preis = positiveOrNull(ath.preis);
  return Number.isFinite(t) && preis !== null ? [{ t, preis, laufend: laufend === true }] : [];
}

function readChannel(kanal: unknown): CycleData["kanal"] {
  if (!isRecord(kanal)) return null;
  const [a, b] = [finiteOrNull(kanal.a), finiteOrNull(kanal.b)];
  const lage = isRecord(kanal.heute) ? finiteOrNull(kanal.heute.lage) : null;
  return a === null || b === null ? null : { a, b, lage };
}

function readWeek(week: Record<string, unknown> | undefined): CycleData["woche"] {
  const [unten, mitte, oben] = [positiveOrNull(week?.unten), positiveOrNull(week?.mitte), positiveOrNull(week?.oben)];
  return unten === null || mitte === null || oben === null ? null : { unten, mitte, oben };
}
