import { EventEmitter } from "node:events";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { tempFolder } from "../testing/bridge-world";
import { type StandaloneOptions, spawnStandaloneDetached, standaloneHatVerbindungen } from "./bridge-standalone";

function start(options: Partial<StandaloneOptions> = {}) {
  const child = Object.assign(new EventEmitter(), { unref: () => {} });
  const spawn = vi.fn((..._call: unknown[]) => child);
  const lines: string[] = [];
  const started = spawnStandaloneDetached({
    platform: "win32",
    env: { APPDATA: "C:\\data", SystemRoot: "C:\\Windows" },
    versions: {
      resolveManagedBinary: () => null,
      seedBinary: () => "C:\\50%PATH%\\Brantel-Bridge.exe",
      copySeed: () => "C:\\data\\copy.exe",
    },
    spawn: spawn as unknown as StandaloneOptions["spawn"],
    exists: () => true,
    hasConnections: () => true,
    log: (line) => lines.push(line),
    ...options,
  });
  return { started, spawn, child, lines };
}

test("at the quit, the bridge starts with its own console, and a late failure is logged", () => {
  const { started, spawn, child, lines } = start();
  expect(started).toBe(true);
  expect(spawn.mock.calls[0]?.slice(0, 2)).toEqual([
    "cmd.exe",
    ["/d", "/s", "/c", '"start "" "C:\\Windows\\System32\\conhost.exe" "%BRANTEL_STANDALONE_BRIDGE%""'],
  ]);
  expect(spawn.mock.calls[0]?.[2]).toMatchObject({
    detached: true,
    windowsVerbatimArguments: true,
    env: { SystemRoot: "C:\\Windows", BRANTEL_STANDALONE_BRIDGE: "C:\\50%PATH%\\Brantel-Bridge.exe" },
  });
  child.emit("error", new Error("ENOENT"));
  expect(lines.at(-1)).toBe("standalone-start beim Quit FEHLGESCHLAGEN (async): ENOENT");
});

test("before an installer runs, a copy of the bridge is started, so that the installer can replace the original", () => {
  const { spawn } = start({ installerFollows: true });
  expect(spawn.mock.calls[0]?.[2]).toMatchObject({ env: { BRANTEL_STANDALONE_BRIDGE: "C:\\data\\copy.exe" } });
});

test.each<[string, Partial<StandaloneOptions>]>([
  ["without connections", { hasConnections: () => false }],
  [
    "without a program",
    { versions: { resolveManagedBinary: () => null, seedBinary: () => null, copySeed: () => null } },
  ],
  ["outside Windows", { platform: "linux" }],
  ["for a second terminal", { env: { APPDATA: "C:\\data", BRANTEL_USERDATA: "D:\\second" } }],
])("at the quit, no bridge is started %s", (_case, options) => {
  const { started, spawn } = start(options);
  expect(started).toBe(false);
  expect(spawn).not.toHaveBeenCalled();
});

test.each([
  ['{"connections":[{}]}', true],
  ['{"connections":[]}', false],
  ["null", false],
  ["{broken", true],
  [null, false],
])("a configuration %s has connections: %s", (text, expected) => {
  const path = join(tempFolder(), "config.json");
  if (text !== null) writeFileSync(path, text);
  expect(standaloneHatVerbindungen(path)).toBe(expected);
});
