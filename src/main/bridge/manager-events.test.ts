import { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import type { BridgeStatusSnapshot } from "../../page-api/types";
import type { BridgeEvents } from "./bridge-subprocess";
import { wireManager } from "./manager-events";

function setUp() {
  const manager = Object.assign(new EventEmitter<BridgeEvents>(), {
    getSpawnedVersion: () => "1.2.3",
    getLastStatus: vi.fn((): BridgeStatusSnapshot | null => null),
  });
  const sinks = {
    broadcast: vi.fn(),
    updateTray: vi.fn(),
    keys: { noteState: vi.fn(), noteStatus: vi.fn() },
    recordRunningVersion: vi.fn(() => {
      throw new Error("disk full");
    }),
  };
  wireManager(manager, sinks);
  return { manager, sinks };
}

test("the tray shows the bridge's state before the first snapshot, and an error in the tray doesn't affect the bridge", () => {
  vi.spyOn(console, "error").mockReturnValue();
  const { manager, sinks } = setUp();
  manager.emit("state", "starting");
  const nothing = { bridge: { state: "starting" }, server: { state: "disconnected" }, connections: [] };
  expect(sinks.updateTray).toHaveBeenLastCalledWith(nothing);
  sinks.updateTray.mockImplementation(() => {
    throw new Error("no tray");
  });
  manager.emit("state", "running");
  manager.emit("status", {});
  expect(sinks.keys.noteStatus).toHaveBeenCalledOnce();
});

test("a running bridge gets its key even if its version could not be stored", () => {
  const { manager, sinks } = setUp();
  manager.emit("state", "running");
  expect(sinks.recordRunningVersion).toHaveBeenCalledWith("1.2.3");
  expect(sinks.keys.noteState).toHaveBeenCalledExactlyOnceWith("running");
  expect(sinks.broadcast).toHaveBeenLastCalledWith("terminal:bridge:state", "running");
});
