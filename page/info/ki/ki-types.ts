import type { KiScanner } from "./ki-scanner";

/** The state of the server's AI trader, which trades on its own account. */
export interface KiTerminalStand {
  scanner: KiScanner | null;
  aktiv: boolean;
  konto: KiAccount | null;
  equity: number | null;
  startEquity: number | null;
  /** The prices by symbol. */
  kurse: Record<string, { kurs?: number; alterSek?: number | null }>;
  /** Notes about the data source of each symbol. */
  quellen: Record<string, { grund?: string }>;
  positionen: KiPosition[];
  limits: KiLimit[];
  /** The trades that were closed in the last seven days. */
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
  /** "live" or "papier". The account may have changed its mode since the position was opened. */
  modus?: string | null;
  /** The reasons for opening the position. */
  warum?: KiReasons | null;
}

export interface KiReasons {
  zeitIso?: string | null;
  slot?: string | null;
  begruendung?: string | null;
  /** The market situation, as the AI described it. */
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
