import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { logSpawnChoice, type ProgramPlaces, resolveSpawn } from "./bridge-program";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "bridge-program-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

function place(...path: string[]): string {
  const file = join(folder, ...path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, "");
  chmodSync(file, 0o755);
  return file;
}

const places = (more: Partial<ProgramPlaces> = {}): ProgramPlaces => ({
  platform: "linux",
  env: {},
  resourcesPath: join(folder, "resources"),
  appFolder: join(folder, "app"),
  versions: { resolveManagedBinary: () => null, seedVersion: () => "0.3.75" },
  ...more,
});

test("the first source that contains a bridge program is used", () => {
  expect(resolveSpawn(places())).toEqual({ command: null, args: [], env: {}, version: null });

  place("bridge-client", "brantel_bridge", "__main__.py");
  const client = join(folder, "bridge-client");
  expect(resolveSpawn(places())).toEqual({
    command: "python3",
    args: ["-m", "brantel_bridge", "--terminal-mode"],
    env: { PYTHONPATH: client },
    version: null,
  });
  const windows = places({ platform: "win32", env: { PYTHONPATH: "C:\\lib", BRANTEL_PYTHON: "py" } });
  expect(resolveSpawn(windows)).toMatchObject({ command: "py", env: { PYTHONPATH: `${client};C:\\lib` } });

  const seed = place("resources", "bridge", "brantel-bridge");
  const shipped = resolveSpawn(places());
  expect(shipped).toMatchObject({ args: ["--terminal-mode"], env: {}, version: "0.3.75" });
  // On a disk that ignores upper and lower case, the other spelling of the name may be found first.
  expect(shipped.command?.toLowerCase()).toBe(seed.toLowerCase());
  const unversioned = { resolveManagedBinary: () => null, seedVersion: () => "0.0.0" };
  expect(resolveSpawn(places({ versions: unversioned })).version).toBeNull();

  const managed = place("data", "0.3.80", "Brantel-Bridge");
  const versions = { ...unversioned, resolveManagedBinary: () => ({ path: managed, version: "0.3.80" }) };
  expect(resolveSpawn(places({ versions }))).toMatchObject({ command: managed, version: "0.3.80" });

  const override = place("own-bridge");
  const env = { BRANTEL_BRIDGE_PATH: override };
  expect(resolveSpawn(places({ versions, env }))).toMatchObject({ command: override, version: null });
  expect(resolveSpawn(places({ versions, env: { BRANTEL_BRIDGE_PATH: `${override}-gone` } })).command).toBe(managed);
});

test("an error in the updater only excludes the updater's program", () => {
  const seed = place("resources", "bridge", "Brantel-Bridge");
  const fail = () => {
    throw new Error("no shell");
  };
  const versions = { resolveManagedBinary: fail, seedVersion: fail };
  expect(resolveSpawn(places({ versions }))).toMatchObject({ command: seed, version: null });
});

test.each([
  ["0.3.75", 1],
  ["0.3.80", 0],
  // Without a version, nobody knows how old the program is.
  ["0.0.0", 0],
])("an error is logged if an earlier bridge was newer than version %s", (active, count) => {
  const errors: unknown[] = [];
  const log = { log: () => {}, error: (_scope: string, line: unknown) => errors.push(line) };
  const versions = { getActiveVersion: () => active, seedVersion: () => active, readHighwater: () => "0.3.80" };
  logSpawnChoice("bridge", log, versions);
  expect(errors).toHaveLength(count);
});
