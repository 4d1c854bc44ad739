import type { EventEmitter } from "node:events";
import type { BridgeLogEntry, BridgeStatusSnapshot } from "../../page-api/types";
import type { BridgeKeys } from "../bridge-key/bridge-key";
import type { Broadcast } from "../broadcast";
import { messageOf } from "../log/message-of";
import { withoutLife } from "./bridge-snapshot";
import type { BridgeEvents } from "./bridge-subprocess";

export interface ManagerEventSinks {
  broadcast: Broadcast;
  updateTray: (snapshot: BridgeStatusSnapshot) => void;
  keys: Pick<BridgeKeys, "noteState" | "noteStatus">;
  recordRunningVersion: (version: string) => void;
}

type Manager = EventEmitter<BridgeEvents> & {
  getSpawnedVersion(): string | null;
  getLastStatus(): BridgeStatusSnapshot | null;
};

/** Forwards the bridge's events to the page, the tray and the module that manages the bridge's key. */
export function wireManager(manager: Manager, sinks: ManagerEventSinks): void {
  const { broadcast, keys, recordRunningVersion } = sinks;
  /** Updates the tray. Catches errors, so that a failure of the system's tray can't affect the bridge. */
  const updateTray = (snapshot: BridgeStatusSnapshot) => {
    try {
      sinks.updateTray(snapshot);
    } catch (failure) {
      console.error("[tray]", messageOf(failure));
    }
  };

  manager.on("state", (state) => {
    broadcast("terminal:bridge:state", state);
    keys.noteState(state);
    const version = state === "running" ? manager.getSpawnedVersion() : null;
    if (version) {
      try {
        recordRunningVersion(version);
      } catch {
        // Ignore the error: the stored version only helps later, for example to decide which old versions to delete.
      }
    }
    updateTray(manager.getLastStatus() ?? withoutLife(null, state));
  });
  manager.on("status", (snapshot) => {
    broadcast("terminal:bridge:status", snapshot);
    keys.noteStatus(snapshot);
    updateTray(snapshot);
  });
  manager.on("tick", (tick) => broadcast("terminal:bridge:tick-event", tick));
  manager.on("positions", (positions) => broadcast("terminal:bridge:positions-event", positions));
  manager.on("account", (account) => broadcast("terminal:bridge:account-event", account));
  manager.on("log", (entry) => {
    print(entry);
    broadcast("terminal:bridge:log", entry);
  });
}

function print({ level, message }: BridgeLogEntry): void {
  const write = level === "error" ? console.error : level === "warn" ? console.warn : console.log;
  write(`[bridge/${level}] ${message}`);
}
