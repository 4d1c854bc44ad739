import { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import type { BridgeStatusSnapshot } from "../../page-api/types";
import type { BridgeEvents } from "./bridge-subprocess";
import { wireManager } from "./manager-events";

function setUp() {
  const manager = Object.assign(new EventEmitter<BridgeEvents>(), { getSpawnedVersion: () => "1.2.3" });
  const sinks = {
    broadcast: vi.fn(),
    updateTray: vi.fn(),
    keys: { noteState: vi.fn(), noteStatus: vi.fn(), repushAfterStart: vi.fn() },
    recordRunningVersion: vi.fn(() => {
      throw new Error("disk full");
    }),
  };
  wireManager(manager, sinks);
  return { manager, sinks };
}

test("the tray follows the lifecycle where the last snapshot is older", () => {
  const { manager, sinks } = setUp();
  const snapshot: BridgeStatusSnapshot = {
    bridge: { state: "running" },
    server: { state: "connected" },
    connections: [],
  };
  manager.emit("state", "starting");
  expect(sinks.updateTray).toHaveBeenLastCalledWith({
    bridge: { state: "starting" },
    server: { state: "disconnected" },
    connections: [],
  });
  manager.emit("status", snapshot);
  manager.emit("state", "crashed");
  expect(sinks.updateTray).toHaveBeenLastCalledWith({ ...snapshot, bridge: { state: "crashed" } });
  manager.emit("state", "running");
  expect(sinks.updateTray).toHaveBeenLastCalledWith(snapshot);
});

test("a running child gets its key although its version could not be noted", () => {
  const { manager, sinks } = setUp();
  manager.emit("state", "starting");
  expect(sinks.keys.repushAfterStart).not.toHaveBeenCalled();
  manager.emit("state", "running");
  expect(sinks.recordRunningVersion).toHaveBeenCalledWith("1.2.3");
  expect(sinks.keys.repushAfterStart).toHaveBeenCalledOnce();
  expect(sinks.broadcast).toHaveBeenLastCalledWith("terminal:bridge:state", "running");
});
