import type { KiScanner } from "./ki-scanner";

/** The state of the server's AI trader, which trades an account of its own. */
export interface KiTerminalStand {
  scanner: KiScanner | null;
  aktiv: boolean;
  konto: KiAccount | null;
  equity: number | null;
  startEquity: number | null;
  /** By symbol. */
  kurse: Record<string, { kurs?: number; alterSek?: number | null }>;
  /** Remarks on where a symbol's data comes from. */
  quellen: Record<string, { grund?: string }>;
  positionen: KiPosition[];
  limits: KiLimit[];
  /** Closed in the last seven days. */
  geschlossen7T: unknown[];
  letzteEntscheidung: { lage?: string } | null;
  entscheidungen: KiDecision[];
  befehle: unknown[];
  standIso: string | null;
}

export interface KiAccount {
  modus?: "live" | "papier";
  symbole?: string[];
}

export type KiSide = "long" | "short";

export interface KiPosition {
  id: string;
  symbol: string;
  richtung: KiSide;
  menge?: number | null;
  entryPreis?: number | null;
  sl?: number | null;
  tp?: number | null;
  begruendung?: string | null;
  eroeffnetIso?: string | null;
  datenQuelle?: string | null;
  /** The decision that opened it. */
  warum?: KiReasons | null;
}

export interface KiReasons {
  zeitIso?: string | null;
  slot?: string | null;
  begruendung?: string | null;
  /** The market as the AI saw it. */
  lage?: string | null;
  vertrauen?: number | null;
  taktArt?: string | null;
  kennzahlen?: {
    trend?: string | null;
    trendD1?: string | null;
    trendH4?: string | null;
    atrMinSlPct?: number | null;
    sessionOffen?: boolean | null;
    newsSperreBis?: string | null;
    kurs?: number | null;
    levelAnzahl?: number | null;
    marktHinweis?: string | null;
  } | null;
  regeln?: {
    richtungsFilter?: string | null;
    hedgeErlaubt?: boolean | null;
    newsHandel?: boolean | null;
    minVertrauen?: number | null;
    atrFaktor?: number | null;
  } | null;
}

export interface KiLimit {
  symbol: string;
  richtung: KiSide;
  menge?: number | null;
  limitPreis?: number | null;
  sl?: number | null;
  tp?: number | null;
}

export interface KiDecision {
  zeitIso?: string | null;
  slot?: string | null;
  eintraege?: {
    symbol: string;
    aktion?: string | null;
    richtung?: string | null;
    vertrauen?: number | null;
    begruendung?: string | null;
  }[];
}
