import type { BridgeDataSnapshot } from "../accounts/bridge-data";
import type { BridgeDataConnection } from "../server/bridge-routes";
import { wallNow, worldTime } from "../when";
import {
  type FreshnessState,
  readServerFreshness,
  type ServerFreshnessReading,
  STILL_AFTER_S,
  SYMBOL_RULE,
} from "./price-freshness-server";

export const FRESHNESS_MAX_AGE_MS = 15_000;
const ROSTER_MAX_AGE_MS = 120_000;

/** Whether an account's prices are up to date. */
export interface PriceFreshness {
  zustand: FreshnessState;
  /** Seconds since the price's time stamp last changed. Null if the market is closed or the state is unknown. */
  alterS: number | null;
  /**
   * Why the state is "unbekannt" (unknown), as a code. If the state is "frisch", but some of the account's markets are
   * closed, this is "teils_zu". In all other cases, this is "".
   */
  grund: string;
  /** The age of the server's report on the prices, in seconds. */
  standS: number | null;
}

/**
 * Decides whether an account's prices are up to date. Only the server's report on the prices can confirm this: an open
 * connection or incoming messages can't. In case of doubt, the state is "unbekannt". Without `symbol`, the result is
 * about the whole connection.
 */
export function computePriceFreshness(
  snapshot: BridgeDataSnapshot,
  connectionId: string,
  symbol?: string,
  now: number = wallNow(),
  offline = false,
): PriceFreshness {
  if (!Number.isFinite(now) || !connectionId || (symbol !== undefined && !SYMBOL_RULE.test(symbol)))
    return unconfirmed("ungueltig");

  const polled = snapshot.updatedAt > 0;
  const pollAge = now - snapshot.updatedAt;
  if (offline || snapshot.errorStreak > 0 || !polled || pollAge < 0 || pollAge > FRESHNESS_MAX_AGE_MS)
    return unconfirmed("alter_stand", polled && pollAge >= 0 ? pollAge / 1000 : null);

  const connections = snapshot.data?.connections;
  if (!Array.isArray(connections)) return unconfirmed("kein_nachweis");
  const entry = onlyEntryOf(connections, connectionId);
  if (!entry) return unconfirmed("verbindung_unbekannt");

  const reading = cachedReading(entry);
  if (!reading) return unconfirmed("kein_nachweis");
  const serverNow = worldTime(now);
  const checkAge = ageOf(reading.checkedAt, serverNow);
  if (checkAge === null || checkAge > FRESHNESS_MAX_AGE_MS)
    return unconfirmed("alter_stand", checkAge === null ? null : checkAge / 1000);
  const standS = checkAge / 1000;
  const rosterAge = ageOf(reading.rosterAt, serverNow);
  if (rosterAge === null || rosterAge > ROSTER_MAX_AGE_MS) return unconfirmed("roster_unbekannt", standS);
  if (reading.fault) return unconfirmed(reading.fault, standS);

  const judged = symbol === undefined ? reading : reading.symbols.get(symbol);
  if (!judged) return unconfirmed("symbol_unbekannt", standS);
  const { zustand, alterS } = judged;
  const ageNow = alterS === null ? null : alterS + standS;
  if (zustand === "frisch" && (ageNow ?? 0) >= STILL_AFTER_S) return unconfirmed("neue_pruefung_noetig", standS);
  const isPartly = symbol === undefined && zustand === "frisch" && reading.isPartlyClosed;
  const grund = zustand === "unbekannt" ? "kein_nachweis" : isPartly ? "teils_zu" : "";
  return { zustand, alterS: ageNow, grund, standS };
}

const unconfirmed = (grund: string, standS: number | null = null): PriceFreshness => ({
  zustand: "unbekannt",
  alterS: null,
  grund,
  standS,
});

/** Returns null unless exactly one entry has this id, and it is a connected MetaTrader account. */
function onlyEntryOf(connections: readonly BridgeDataConnection[], id: string): BridgeDataConnection | null {
  let found: BridgeDataConnection | null = null;
  for (const entry of connections) {
    if (!entry || (entry.id !== id && entry.connectionId !== id)) continue;
    if (found) return null;
    found = entry;
  }
  if (!found || (found.id && found.connectionId && found.id !== found.connectionId)) return null;
  return isMetaTrader(found) && found.status === "connected" ? found : null;
}

export function isMetaTrader(entry: BridgeDataConnection | null | undefined): boolean {
  const platform = String(entry?.platform).toLowerCase();
  return platform === "mt4" || platform === "mt5";
}

const readings = new WeakMap<BridgeDataConnection, ServerFreshnessReading | null>();

/** Reads each entry only once, because it can contain 300 symbols, and many components need it. */
function cachedReading(entry: BridgeDataConnection): ServerFreshnessReading | null {
  let reading = readings.get(entry);
  if (reading === undefined) {
    reading = readServerFreshness(entry.kursfrischeServer);
    readings.set(entry, reading);
  }
  return reading;
}

/** A time from the server may be this far in the future, because the clocks of server and computer differ slightly. */
const CLOCK_TOLERANCE_MS = 10_000;

/** Returns how long ago `time` was. Null if `time` is too far in the future, which shows that a clock is wrong. */
const ageOf = (time: number | null, now: number): number | null =>
  time === null || time > now + CLOCK_TOLERANCE_MS ? null : Math.max(0, now - time);
