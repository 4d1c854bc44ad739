import type { EventEmitter } from "node:events";
import type { BridgeLifecycleState, BridgeLogEntry, BridgeStatusSnapshot } from "../../page-api/types";
import type { BridgeKeys } from "../bridge-key/bridge-key";
import type { Broadcast } from "../broadcast";
import type { BridgeEvents } from "./bridge-subprocess";

export interface ManagerEventSinks {
  broadcast: Broadcast;
  updateTray: (snapshot: BridgeStatusSnapshot) => void;
  keys: Pick<BridgeKeys, "noteState" | "noteStatus" | "repushAfterStart">;
  recordRunningVersion: (version: string) => void;
}

type Manager = EventEmitter<BridgeEvents> & { getSpawnedVersion(): string | null };

/** Carries what the bridge says to the page, the tray and the key coordination. */
export function wireManager(manager: Manager, sinks: ManagerEventSinks): void {
  const { broadcast, updateTray, keys, recordRunningVersion } = sinks;
  let lastStatus: BridgeStatusSnapshot | null = null;

  manager.on("state", (state) => {
    broadcast("terminal:bridge:state", state);
    keys.noteState(state);
    const version = state === "running" ? manager.getSpawnedVersion() : null;
    if (version) {
      try {
        recordRunningVersion(version);
      } catch {
        // Only the next choice of a version builds on it.
      }
    }
    updateTray(withState(lastStatus, state));
    if (state === "running") keys.repushAfterStart();
  });
  manager.on("status", (snapshot) => {
    lastStatus = snapshot;
    broadcast("terminal:bridge:status", snapshot);
    updateTray(snapshot);
    keys.noteStatus(snapshot);
  });
  manager.on("tick", (tick) => broadcast("terminal:bridge:tick-event", tick));
  manager.on("positions", (positions) => broadcast("terminal:bridge:positions-event", positions));
  manager.on("account", (account) => broadcast("terminal:bridge:account-event", account));
  manager.on("log", (entry) => {
    print(entry);
    broadcast("terminal:bridge:log", entry);
  });
}

/** The last snapshot is older than the lifecycle: a crashed bridge can't report its own end. */
function withState(last: BridgeStatusSnapshot | null, state: BridgeLifecycleState): BridgeStatusSnapshot {
  if (!last) return { bridge: { state }, server: { state: "disconnected" }, connections: [] };
  return { ...last, bridge: { ...last.bridge, state: state === "running" ? last.bridge?.state || state : state } };
}

function print({ level, message }: BridgeLogEntry): void {
  const write = level === "error" ? console.error : level === "warn" ? console.warn : console.log;
  write(`[bridge/${level}] ${message}`);
}
