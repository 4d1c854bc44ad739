import { isRecord, recordsOf } from "../../page-api/is-record";
import type { BridgeConnection, BridgeLifecycleState, BridgeStatusSnapshot } from "../../page-api/types";

/** One odd entry must not cost the others. */
export function readSnapshot(params: unknown): BridgeStatusSnapshot {
  if (!isRecord(params)) return {};
  return { ...params, connections: recordsOf(params.connections).filter(isAccount).map(named) } as object;
}

const isAccount = ({ id, platform, state }: Record<string, unknown>) =>
  [id, platform, state].every((value) => typeof value === "string");

const named = (account: Record<string, unknown>) =>
  typeof account.label === "string" ? account : { ...account, label: account.id };

/**
 * What is left of a snapshot when the bridge that sent it has ended: its accounts are known, but none of them is live.
 * After a stop on purpose they are off, otherwise they are on their way back.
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
