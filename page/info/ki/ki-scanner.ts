import { isRecord } from "../../../src/page-api/is-record";

export const KI_ASSET_CLASSES = ["krypto", "rwa", "hebel_etf", "meme", "unbekannt"] as const;
export type KiAssetClass = (typeof KI_ASSET_CLASSES)[number];

/** The markets that the AI trader considers for its next trades. */
export interface KiScanner {
  modus: "aus" | "beobachten" | "aktiv";
  top: number;
  minScore: number;
  slot: string | null;
  kandidaten: KiCandidate[];
}

export interface KiCandidate {
  symbol: string;
  /** The symbol's name at the exchange. */
  paar: string | null;
  klasse: KiAssetClass;
  score: number;
  richtung: "long" | "short" | "keine";
  rang: number | null;
  handelbar: boolean;
}

const MAX_CANDIDATES = 200;
const CANDIDATE_SYMBOL = /^[A-Z0-9]{2,20}USD$/;

/** Returns null if any part is invalid, because an incomplete ranking would mislead the user. */
export function parseKiScanner(value: unknown): KiScanner | null {
  if (!isRecord(value)) return null;
  const { modus, top, minScore, slot, kandidaten } = value;
  if (modus !== "aus" && modus !== "beobachten" && modus !== "aktiv") return null;
  if (!isWholeWithin(top, 1, 10) || !isWithin(minScore, 0, 100)) return null;
  if (slot !== null && !(typeof slot === "string" && slot.length <= 100)) return null;
  if (!Array.isArray(kandidaten) || kandidaten.length > MAX_CANDIDATES) return null;
  const candidates = kandidaten.map(parseCandidate).filter((candidate) => candidate !== null);
  const isWhole = candidates.length === kandidaten.length;
  const isUnique = new Set(candidates.map((candidate) => candidate.symbol)).size === candidates.length;
  return isWhole && isUnique ? { modus, top, minScore, slot, kandidaten: candidates } : null;
}

function parseCandidate(value: unknown): KiCandidate | null {
  if (!isRecord(value)) return null;
  const { symbol, paar, klasse, score, richtung, rang, handelbar } = value;
  if (typeof symbol !== "string" || !CANDIDATE_SYMBOL.test(symbol)) return null;
  if (paar !== null && paar !== `${symbol}T`) return null;
  if (richtung !== "long" && richtung !== "short" && richtung !== "keine") return null;
  if (!isWithin(score, 0, 100) || typeof handelbar !== "boolean") return null;
  if (rang !== null && !isWholeWithin(rang, 1, MAX_CANDIDATES)) return null;
  const known = KI_ASSET_CLASSES.find((name) => name === klasse) ?? "unbekannt";
  return { symbol, paar, klasse: known, score, richtung, rang, handelbar };
}

const isWithin = (value: unknown, min: number, max: number): value is number =>
  typeof value === "number" && value >= min && value <= max;

const isWholeWithin = (value: unknown, min: number, max: number): value is number =>
  Number.isInteger(value) && isWithin(value, min, max);
