import type { BridgeConnection } from "../../../src/page-api/types";
import { textOrNull } from "../numbers";
import { type BridgeData, idOfBridgeData } from "../server/bridge-routes";
import type { CryptoConnectionInfo } from "../server/crypto-routes";
import type { AvailabilityReason, Connection } from "../types";

/** An account is removed if more than this many answers of the server in a row don't contain it. */
export const AVAILABILITY_MISSES_MAX = 24;

/** The result of asking the server for accounts: a list, an empty list or an error. */
export type ConnectionListOutcome =
  | { art: "erfolg"; connections: Connection[] }
  | { art: "gueltig_leer" }
  | { art: "fehler"; grund: "malformed" | "auth" | "transient" };

export interface RememberedConnection {
  conn: Connection;
  fehltSeit: number;
}

/**
 * Merges the accounts of the local bridge program and of the server. If both list the same account, only the local
 * entry stays. Accounts are the same if they have the same id, or the same platform and label (see `isSameAccount`).
 * `reached` contains the ids of all accounts that the server has reached since the sign-in.
 */
export function mergeConnectionLists(
  local: readonly Connection[],
  server: readonly Connection[],
  reached: ReadonlySet<string> = new Set(),
): Connection[] {
  const onServer = new Set(server.map(({ id }) => id));
  const merged: Connection[] = [];
  // Keep the local accounts first, even if the server answered first: the automatic choice prefers accounts at the top.
  for (const connection of [...local, ...server])
    if (!merged.some((known) => isSameAccount(known, connection, onServer, reached))) merged.push(connection);
  return merged;
}

/**
 * Returns true if both entries have the same id, or the same platform and label. But some accounts are labelled only
 * with their broker's name, so different accounts can have the same label. So the label doesn't count in two cases:
 * - `next` comes from the local bridge program. So does `known`, because the local accounts are merged first, and this
 *   program lists each account only once.
 * - The server lists both, with different ids, and has reached `next` since the sign-in. An entry that it never reached
 *   can be a former id of `known`. But an account that was reached stays listed while it is away: otherwise, the order
 *   ticket would change to the other account.
 */
function isSameAccount(
  known: Connection,
  next: Connection,
  onServer: ReadonlySet<string>,
  reached: ReadonlySet<string>,
): boolean {
  if (known.id === next.id) return true;
  const key = labelKey(next);
  if (next.local || key === null || key !== labelKey(known)) return false;
  return !(onServer.has(known.id) && reached.has(next.id));
}

/**
 * Returns the platform and label as a key, by which the same account is found in the local list and in the server's
 * list. Returns null if the label doesn't identify the account. Exchanges need no key, because only the server lists
 * them.
 */
function labelKey({ id, platform, label }: Connection): string | null {
  const name = String(label).trim().toLowerCase();
  const kind = String(platform).toLowerCase();
  return name === "" || name === id.toLowerCase() || name === kind || kind === "crypto" ? null : `${kind}::${name}`;
}

/**
 * Merges an answer of the server into the remembered accounts. After a failed request, all accounts stay in the list,
 * with the reason why their state is unknown.
 */
export function applyAvailabilityMemory(
  remembered: readonly RememberedConnection[],
  outcome: ConnectionListOutcome,
  keptId: string | null,
): RememberedConnection[] {
  if (outcome.art === "fehler") {
    const reason = outcome.grund === "transient" ? "poll_fehler" : outcome.grund;
    return remembered.map(({ conn, fehltSeit }) => ({ conn: unheard(conn, reason), fehltSeit }));
  }
  const answered = new Map<string, Connection>();
  for (const connection of outcome.art === "erfolg" ? outcome.connections : [])
    if (!answered.has(connection.id)) answered.set(connection.id, { ...connection, verfuegbarkeitGrund: "frisch" });

  const next: RememberedConnection[] = [];
  for (const { conn, fehltSeit } of remembered) {
    const found = answered.get(conn.id);
    const misses = fehltSeit + 1;
    if (found) next.push({ conn: found, fehltSeit: 0 });
    else if (conn.id === keptId || misses <= AVAILABILITY_MISSES_MAX)
      next.push({ conn: unavailable(conn, "nicht_in_liste"), fehltSeit: misses });
    answered.delete(conn.id);
  }
  for (const conn of answered.values()) next.push({ conn, fehltSeit: 0 });
  return next;
}

/**
 * Returns the account's entry after a failed request for the list of accounts. A MetaTrader account then counts as
 * unavailable. An exchange keeps its state: its data comes from other requests, which detect outdated data themselves.
 */
const unheard = (conn: Connection, reason: AvailabilityReason): Connection =>
  conn.platform === "crypto" ? { ...conn, verfuegbarkeitGrund: reason } : unavailable(conn, reason);

const unavailable = (conn: Connection, reason: AvailabilityReason): Connection => ({
  ...conn,
  state: "unavailable",
  verfuegbarkeitGrund: reason,
});

const NOT_OFFERED = new Set(["not_found", "disabled", "stopped"]);

export function localBridgeConnections(connections: readonly BridgeConnection[] | null | undefined): Connection[] {
  if (!Array.isArray(connections)) return [];
  return connections.flatMap((entry: BridgeConnection | null): Connection[] => {
    const id = textOrNull(entry?.id);
    if (!entry || !id || entry.enabled === false || NOT_OFFERED.has(entry.state)) return [];
    const platform = textOrNull(entry.platform) || "mt5";
    const label = textOrNull(entry.label);
    const broker = label || platform.toUpperCase();
    return [{ id, platform, label: label || id, broker, state: entry.state, enabled: true, local: true }];
  });
}

export function bridgeDataConnections(body: BridgeData | null | undefined): ConnectionListOutcome {
  const entries = Array.isArray(body?.connections) ? body.connections : [];
  const connections = entries.flatMap((entry): Connection[] => {
    const id = entry && idOfBridgeData(entry);
    if (!id) return [];
    const platform = entry.platform || "mt5";
    const broker = entry.broker || entry.accountLabel || platform.toUpperCase();
    const connected = entry.status ? entry.status === "connected" : body?.connected !== false;
    const state = connected ? "connected" : "connecting";
    return [{ id, platform, label: entry.accountLabel || broker, broker, state, enabled: true, local: false }];
  });
  return connections.length > 0 ? { art: "erfolg", connections } : { art: "gueltig_leer" };
}

/** Rejects the whole answer if one entry is invalid. Otherwise, it would seem that the user had removed an exchange. */
export function parseCryptoConnections(body: unknown): ConnectionListOutcome {
  const { ok, connections: entries } = (body ?? {}) as { ok?: unknown; connections?: unknown };
  const malformed: ConnectionListOutcome = { art: "fehler", grund: "malformed" };
  if (ok !== true || !Array.isArray(entries) || !entries.every(isCryptoEntry)) return malformed;
  if (new Set(entries.map((entry) => entry.exchange)).size !== entries.length) return malformed;
  if (entries.length === 0) return { art: "gueltig_leer" };
  return { art: "erfolg", connections: entries.map(cryptoConnection) };
}

function isCryptoEntry(entry: unknown): entry is CryptoConnectionInfo {
  const { exchange, exchangeName, status } = (entry ?? {}) as Partial<Record<keyof CryptoConnectionInfo, unknown>>;
  return (
    typeof exchange === "string" && exchange !== "" && typeof exchangeName === "string" && typeof status === "string"
  );
}

function cryptoConnection({ exchange, exchangeName, status, label, tier }: CryptoConnectionInfo): Connection {
  return {
    id: `crypto-${exchange}`,
    platform: "crypto",
    label: (typeof label === "string" && label) || exchangeName,
    broker: exchangeName,
    state: status === "connected" ? "connected" : "connecting",
    enabled: true,
    local: true,
    ...(tier === "verified" || tier === "community" ? { tier } : {}),
  };
}
