import type { BridgeDataSnapshot } from "../../state/accounts/bridge-data";

/** Says whether a list may still be shown as current. `alterMs` is the age of the list. */
export type DataFreshness =
  | { status: "ungueltige_zeit" | "offline" }
  | { status: "veraltet"; alterMs: number }
  | { status: "frisch"; alterMs: number };

export type BridgeDataFreshness =
  DataFreshness | { status: "keine_daten" } | { status: "fehler"; alterMs: number; streak: number };

export const MT_DATA_STALE_MS = 10_000;
export const CRYPTO_ORDERS_STALE_MS = 15_000;

export function dataFreshness(time: number, now: number, offline: boolean, limitMs: number): DataFreshness {
  const alterMs = now - time;
  if (!Number.isFinite(alterMs) || alterMs < 0) return { status: "ungueltige_zeit" };
  if (offline) return { status: "offline" };
  return { status: alterMs > limitMs ? "veraltet" : "frisch", alterMs };
}

export function bridgeDataFreshness(
  snapshot: BridgeDataSnapshot | null,
  now: number,
  offline: boolean,
  limitMs = MT_DATA_STALE_MS,
): BridgeDataFreshness {
  if (!snapshot?.data) return { status: "keine_daten" };
  const { updatedAt, errorStreak: streak } = snapshot;
  if (updatedAt <= 0) return { status: "keine_daten" };
  const freshness = dataFreshness(updatedAt, now, offline, limitMs);
  if (!("alterMs" in freshness) || streak === 0) return freshness;
  return { status: "fehler", alterMs: freshness.alterMs, streak };
}
