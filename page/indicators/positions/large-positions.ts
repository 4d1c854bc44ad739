import { isRecord, recordsOf } from "../../../src/page-api/is-record";
import { finiteOrNull, positiveOrNull, textOrNull } from "../../state/numbers";
import type { PositionenFilter } from "../overlays/positionen-store";

export type Side = "long" | "short";

/** The server's judgement of a position's size, compared with other positions of the same coin. */
export type SizeClass = "institutionell" | "gross" | "retail";

export interface Position {
  /** When the position was opened, in ms. */
  seit: number;
  seite: Side;
  stufe: SizeClass;
  usd: number;
  einstieg: number;
}

/** A position that the server estimates from a jump of the open interest, so its leverage is unknown. */
export interface EstimatedPosition extends Position {
  quellen: readonly string[];
  /** The liquidation price for each possible leverage. `getroffen` is when the price reached it, in ms. */
  liq: readonly { hebel: number; preis: number; getroffen: number | null }[];
}

/** A real position, from an account whose positions are public. */
export interface RealPosition extends Position {
  liq: number | null;
  hebel: number | null;
  modus: string;
  adresse: string;
}

export interface LargePositions {
  geschaetzt: readonly EstimatedPosition[];
  echt: readonly RealPosition[];
}

const HOURS: Readonly<Record<string, number>> = { M1: 12, M5: 12, M15: 36, M30: 36 };

export function largePositionsPath(coin: string, timeframe: string, filter: PositionenFilter): string {
  const least = typeof filter === "number" ? `&minUsd=${filter}` : "";
  return `/api/market/positionen?coin=${encodeURIComponent(coin)}&stunden=${HOURS[timeframe] ?? 72}${least}`;
}

/** Returns null if the server has no positions for the coin. Throws if the answer can't be used. */
export function readLargePositions(answer: unknown): LargePositions | null {
  if (isRecord(answer) && answer.error === "COIN_NICHT_VERFUEGBAR") return null;
  if (!isRecord(answer) || answer.ok !== true) throw new Error("no positions in the answer");
  return {
    geschaetzt: recordsOf(answer.geschaetzt).flatMap(readEstimated),
    echt: recordsOf(answer.echt).flatMap(readReal),
  };
}

/** Converts the prices for a chart whose price is that of several coins, such as 1000 BONK. */
export function positionsPerUnit({ geschaetzt, echt }: LargePositions, coinsPerUnit: number): LargePositions {
  return {
    geschaetzt: geschaetzt.map((position) => ({
      ...position,
      einstieg: position.einstieg * coinsPerUnit,
      liq: position.liq.map((line) => ({ ...line, preis: line.preis * coinsPerUnit })),
    })),
    echt: echt.map((position) => ({
      ...position,
      einstieg: position.einstieg * coinsPerUnit,
      liq: position.liq && position.liq * coinsPerUnit,
    })),
  };
}

function readPosition(record: Record<string, unknown>, seit: unknown): Position | null {
  const [since, usd, einstieg] = [positiveOrNull(seit), positiveOrNull(record.usd), positiveOrNull(record.einstieg)];
  const { seite, stufe } = record;
  if (since === null || usd === null || einstieg === null || (seite !== "long" && seite !== "short")) return null;
  return {
    seit: since,
    seite,
    stufe: stufe === "institutionell" || stufe === "gross" ? stufe : "retail",
    usd,
    einstieg,
  };
}

function readEstimated(record: Record<string, unknown>): EstimatedPosition[] {
  const position = readPosition(record, record.ts);
  if (!position) return [];
  const quellen = Array.isArray(record.quellen) ? record.quellen.filter((name) => typeof name === "string") : [];
  const liq = recordsOf(record.liq).flatMap(({ hebel, preis, getroffen }) => {
    const [leverage, price] = [positiveOrNull(hebel), positiveOrNull(preis)];
    return leverage === null || price === null
      ? []
      : [{ hebel: leverage, preis: price, getroffen: positiveOrNull(getroffen) }];
  });
  return [{ ...position, quellen, liq }];
}

function readReal(record: Record<string, unknown>): RealPosition[] {
  const position = readPosition(record, record.seitMs);
  if (!position) return [];
  const { liq, hebel, modus, adresse } = record;
  return [
    {
      ...position,
      liq: positiveOrNull(liq),
      hebel: finiteOrNull(hebel),
      modus: textOrNull(modus) ?? "",
      adresse: textOrNull(adresse) ?? "",
    },
  ];
}
