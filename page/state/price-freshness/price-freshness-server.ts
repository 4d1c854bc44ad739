/** Reads the server's report on whether prices are up to date. A report that contradicts itself isn't trusted. */

/**
 * "frisch": The price is up to date. "still": There are no new prices, although the market is open. "markt_zu": The
 * market is closed. "unbekannt": The state is unknown.
 */
export const FRESHNESS_STATES = ["frisch", "still", "markt_zu", "unbekannt"] as const;
export type FreshnessState = (typeof FRESHNESS_STATES)[number];

export interface FreshnessEntry {
  symbol: string;
  /**
   * Why the server checks the price of this symbol. Null if the reason is unknown. The "default" symbols don't affect
   * the state of the whole connection (see `aggregateFreshness`).
   */
  klasse: null | "terminal" | "position" | "ea" | "default";
  zustand: FreshnessState;
  markt: "offen" | "geschlossen" | "unbekannt";
  /** Seconds since the price's time stamp last changed. Null if the market is closed or the state is unknown. */
  alterS: number | null;
}

export interface ServerFreshnessReading {
  zustand: FreshnessState;
  alterS: number | null;
  /** When the server wrote this report, in ms. */
  checkedAt: number | null;
  rosterAt: number | null;
  /** Why the report can't be trusted, however recent it is. Null if it can be trusted. */
  fault: string | null;
  symbols: ReadonlyMap<string, FreshnessEntry>;
  /** True if some of the account's markets are closed. */
  isPartlyClosed: boolean;
}

export const SYMBOL_RULE = /^[A-Za-z0-9._/-]{1,32}$/;
const UTC_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d(:\d\d(\.\d+)?)?(Z|\+00:00)$/;
const CLASSES: readonly unknown[] = [null, "terminal", "position", "ea", "default"];
const MARKETS: readonly unknown[] = ["offen", "geschlossen", "unbekannt"];
const MAX_ROSTER = 300;
const MAX_REASON_LENGTH = 128;
/** A price whose time stamp hasn't changed for this long is no longer up to date. */
export const STILL_AFTER_S = 120;

/** Returns null if the report is missing or has a format that this version doesn't know. */
export function readServerFreshness(block: unknown): ServerFreshnessReading | null {
  const { version, quelle, zustand, alterS, berechnetAt, rosterAt, grund, symbole } = record(block);
  if (version !== 1 || quelle !== "bridge:frische" || !isState(zustand)) return null;
  const symbols = new Map<string, FreshnessEntry>();
  const fault = faultOf(zustand, alterS, grund, symbole, symbols);
  return {
    zustand,
    alterS: isAge(alterS) ? alterS : null,
    checkedAt: utcTime(berechnetAt),
    rosterAt: utcTime(rosterAt),
    fault,
    symbols,
    isPartlyClosed: decidingOf([...symbols.values()]).some((entry) => entry.zustand === "markt_zu"),
  };
}

function faultOf(
  zustand: FreshnessState,
  alterS: unknown,
  grund: unknown,
  roster: unknown,
  symbols: Map<string, FreshnessEntry>,
): string | null {
  if (grund === "roster_gekuerzt") return "roster_unbekannt";
  if (grund !== null && (typeof grund !== "string" || grund.length > MAX_REASON_LENGTH)) return "ungueltig";
  if (grund !== null && grund !== "klasse_fehlt" && grund !== "nur_default") return "server_unbestaetigt";
  if (!Array.isArray(roster) || roster.length > MAX_ROSTER) return "roster_unbekannt";
  for (const item of roster) {
    const entry = validateFreshnessEntry(item);
    if (!entry || symbols.has(entry.symbol)) return "ungueltig";
    symbols.set(entry.symbol, entry);
  }
  const aggregate = aggregateFreshness([...symbols.values()]);
  if (zustand === "unbekannt" && aggregate !== "unbekannt") return "server_unbestaetigt";
  if (zustand !== "unbekannt" && zustand !== aggregate) return "ungueltig";
  return ageFits(zustand, alterS) ? null : "ungueltig";
}

/** Returns the entry, or null if the entry is invalid or contradicts itself. */
export function validateFreshnessEntry(value: unknown): FreshnessEntry | null {
  const { symbol, klasse, zustand, markt, alterS } = record(value);
  if (typeof symbol !== "string" || !SYMBOL_RULE.test(symbol)) return null;
  if (!CLASSES.includes(klasse) || !isState(zustand) || !MARKETS.includes(markt)) return null;
  if (klasse === null && zustand !== "unbekannt") return null;
  if ((zustand === "frisch" || zustand === "still") && markt !== "offen") return null;
  if (zustand === "markt_zu" && markt !== "geschlossen") return null;
  return ageFits(zustand, alterS) ? (value as FreshnessEntry) : null;
}

/**
 * Returns the state of a connection from the states of its symbols. Symbols whose `klasse` is "default" are ignored.
 * - "still" if any price is outdated.
 * - Otherwise "unbekannt" if the state of any price is unknown, or if no symbols are left.
 * - Otherwise "frisch" if any market is open, and "markt_zu" if all markets are closed.
 */
export function aggregateFreshness(entries: readonly FreshnessEntry[]): FreshnessState {
  const deciding = decidingOf(entries);
  if (deciding.some(({ markt, zustand }) => markt === "offen" && zustand === "still")) return "still";
  if (deciding.length === 0 || entries.some(({ klasse }) => klasse === null)) return "unbekannt";
  if (deciding.some(({ zustand }) => zustand === "unbekannt")) return "unbekannt";
  return deciding.some(({ markt }) => markt === "offen") ? "frisch" : "markt_zu";
}

const decidingOf = (entries: readonly FreshnessEntry[]) =>
  entries.filter(({ klasse }) => klasse !== null && klasse !== "default");

function ageFits(zustand: FreshnessState, alterS: unknown): boolean {
  if (zustand === "frisch") return isAge(alterS) && alterS < STILL_AFTER_S;
  if (zustand === "still") return isAge(alterS) && alterS >= STILL_AFTER_S;
  return alterS === null;
}

const isAge = (value: unknown): value is number => typeof value === "number" && Number.isFinite(value) && value >= 0;
const isState = (value: unknown): value is FreshnessState => (FRESHNESS_STATES as readonly unknown[]).includes(value);
const record = (value: unknown): Record<string, unknown> => (value ?? {}) as Record<string, unknown>;

function utcTime(text: unknown): number | null {
  const time = typeof text === "string" && UTC_TIME.test(text) ? Date.parse(text) : Number.NaN;
  return Number.isNaN(time) ? null : time;
}
