import { isRecord, recordsOf } from "../../page-api/is-record";
import type { BridgeConnection, BridgeLifecycleState, BridgeStatusSnapshot } from "../../page-api/types";

/** Reads a status message of the bridge. Skips invalid accounts, so that the others can still be shown. */
export function readSnapshot(params: unknown): BridgeStatusSnapshot {
  if (!isRecord(params)) return {};
  return { ...params, connections: recordsOf(params.connections).filter(isAccount).map(named) } as object;
}

const isAccount = ({ id, platform, state }: Record<string, unknown>) =>
  [id, platform, state].every((value) => typeof value === "string");

const named = (account: Record<string, unknown>) =>
  typeof account.label === "string" ? account : { ...account, label: account.id };

/**
 * Returns the last snapshot of a bridge that has ended. Its accounts are still known, but no longer connected. After an
 * intended stop they count as stopped, otherwise as reconnecting.
 */
export function withoutLife(last: BridgeStatusSnapshot | null, state: BridgeLifecycleState): BridgeStatusSnapshot {
  const rest = (connection: BridgeConnection): BridgeConnection => {
    const wasLive = connection.state === "connected" || connection.state === "starting";
    return wasLive ? { ...connection, state: state === "idle" ? "stopped" : "reconnecting" } : connection;
  };
  return {
    ...last,
    bridge: { ...last?.bridge, state },
    server: { ...last?.server, state: "disconnected" },
    connections: last?.connections?.map(rest) ?? [],
  };
}
