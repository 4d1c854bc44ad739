import { appendFileSync, existsSync, mkdirSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { createFeed } from "../../../standins/feed";
import { bridgeWorld } from "../testing/bridge-world";

const DAY = 86_400_000;

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
});

async function installed(...names: string[]) {
  const world = await bridgeWorld(createFeed);
  for (const version of names) world.feed.placeBridge(world.folder, { version });
  const folder = (version: string) => join(world.root, version);
  const seed = (version: string) => {
    mkdirSync(join(world.folder, "seed"));
    writeFileSync(join(world.folder, "seed", "version.json"), JSON.stringify({ version }));
  };
  return { ...world, folder, seed };
}

test("a program that was changed on the disk isn't started, and the version below is used instead", async () => {
  const { versions, folder } = await installed("0.3.80", "0.3.81");
  expect(versions.getActiveVersion()).toBe("0.3.81");
  appendFileSync(join(folder("0.3.81"), versions.binaryName()), "x");
  expect(versions.resolveManagedBinary()?.version).toBe("0.3.80");
  expect(versions.getActiveVersion()).toBe("0.3.80");
});

test("the program is checked at each start, but not again for the log", async () => {
  const { versions } = await installed("0.3.80");
  const verify = vi.spyOn(versions, "verifyManaged");
  versions.resolveManagedBinary();
  expect(versions.getActiveVersion()).toBe("0.3.80");
  expect(verify).toHaveBeenCalledOnce();
  versions.resolveManagedBinary();
  expect(verify).toHaveBeenCalledTimes(2);
});

test("a folder that was renamed to a higher version isn't valid", async () => {
  const { versions, folder } = await installed("0.3.7");
  renameSync(folder("0.3.7"), folder("0.3.70"));
  expect(versions.listManaged()).toEqual([]);
  writeFileSync(join(folder("0.3.70"), "version.json"), '{"version":"0.3.70"}');
  expect(versions.listManaged()).toHaveLength(1);
  expect(versions.resolveManagedBinary()).toBeNull();
});

test("a version that isn't newer than the shipped one is never started", async () => {
  const { versions, seed } = await installed("0.3.79");
  seed("0.3.80");
  expect(versions.resolveManagedBinary()).toBeNull();
  expect(versions.versionToStart()).toBe("0.3.80");
});

test.each([
  [String(Date.now() - 6 * DAY), false],
  [String(Date.now() - 8 * DAY), true],
  [String(Date.now() + 1900 * DAY), true],
  ["letters", true],
  ["", true],
])("a mark for a failed version that contains %j lets the version run again: %s", async (marker, runs) => {
  const { versions, folder } = await installed("1.0.0");
  writeFileSync(join(folder("1.0.0"), ".bad"), marker);
  expect(versions.versionToStart()).toBe(runs ? "1.0.0" : "0.0.0");
  expect(existsSync(join(folder("1.0.0"), ".bad"))).toBe(!runs);
});

test("the clean-up keeps the current version, the one below it, and the one that starts at the login", async () => {
  const { versions, runKey, root, lines, folder } = await installed("0.3.81");
  for (const old of ["0.3.80", "0.3.79", "0.3.77"]) mkdirSync(folder(old));
  runKey.version.mockRejectedValueOnce(new Error("timed out"));
  await versions.gc();
  expect(versions.listVersionDirs()).toHaveLength(4);
  runKey.version.mockResolvedValue("0.3.77");
  await versions.gc();
  expect(versions.listVersionDirs().map(({ version }) => version)).toEqual(["0.3.81", "0.3.80", "0.3.77"]);
  expect(lines).toContain("gc: loesche v0.3.79 (keep=0.3.81,0.3.80, runkey=v0.3.77)");
  expect(existsSync(join(root, ".staging"))).toBe(false);
});

test("only a version that never ran is excluded after a failed start, and the clean-up keeps it", async () => {
  const { versions, folder } = await installed("1.0.0", "1.1.0", "1.2.0", "1.3.0");
  versions.recordRunningVersion("1.0.0");
  versions.noteFailedStart("1.0.0");
  versions.noteFailedStart("1.3.0");
  expect(versions.versionToStart()).toBe("1.2.0");
  await versions.gc();
  // 1.2.0 is the next to start, 1.1.0 is the one after that, and 1.0.0 is the only one that is known to work.
  expect(versions.listVersionDirs().map(({ version }) => version)).toEqual(["1.3.0", "1.2.0", "1.1.0", "1.0.0"]);
  for (const version of ["1.2.0", "1.1.0"]) versions.noteFailedStart(version);
  expect(versions.versionToStart()).toBe("1.0.0");
  expect(versions.isBad("1.3.0")).toBe(true);
  expect(existsSync(join(folder("1.0.0"), ".bad"))).toBe(false);
});

test("the highest version never falls, but the start at the login uses the version that runs", async () => {
  const { versions, runKey, folder } = await installed("1.1.0", "1.2.0");
  runKey.version.mockResolvedValue("1.2.0");
  versions.recordRunningVersion("1.2.0");
  versions.recordRunningVersion("1.1.0");
  versions.recordRunningVersion("no version");
  expect(versions.readHighwater()).toBe("1.2.0");
  await vi.waitFor(() => expect(runKey.pointTo).toHaveBeenCalled());
  expect(runKey.pointTo).toHaveBeenCalledExactlyOnceWith(join(folder("1.1.0"), versions.binaryName()));
});
