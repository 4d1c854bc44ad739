import { existsSync, mkdtempSync, readdirSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { held } from "../testing/held-files";
import { createKeptStorage } from "./kept-storage";

vi.mock("node:fs", async (original) => (await import("../testing/held-files")).refuseHeld(await original()));

let folder: string;
let file: string;
const start = () => {
  const own = folder;
  return createKeptStorage(() => own);
};
/** Returns the data that the next start of the program will find. */
const found = async () => JSON.parse((await start().all()) ?? "null");

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kept-"));
  file = join(folder, "page-storage.json");
  onTestFinished(() => rmSync(folder, { recursive: true }));
});

test("the last changes are there at the next start, and only this user can read the file, even if another program blocked it", async () => {
  const storage = start();
  expect(await storage.all()).toBeNull();
  held.set(file, 2);
  storage.keep([
    ["layouts", "one"],
    ["theme", "<dark>"],
  ]);
  expect(await storage.keep([["layouts", "two"]])).toBe(true);
  expect(await storage.keep([["theme", null]])).toBe(true);
  expect(await found()).toEqual({ layouts: "two" });
  expect(readdirSync(folder)).toEqual(["page-storage.json"]);
  if (process.platform !== "win32") expect(statSync(file).mode & 0o777).toBe(0o600);
});

// The device /dev/full behaves like a full disk.
test.skipIf(!existsSync("/dev/full"))(
  "a full disk destroys no stored data, and `keep` returns false until everything is stored",
  async () => {
    const storage = start();
    await storage.keep([["layouts", "one"]]);
    for (const part of ["tmp", "last"]) symlinkSync("/dev/full", `${file}.${part}`);
    expect(await storage.keep([["layouts", "two"]])).toBe(false);
    expect(storage.keepNow()).toBe(false);
    expect(await found()).toEqual({ layouts: "one" });
    for (const part of ["tmp", "last"]) rmSync(`${file}.${part}`, { force: true });
    expect(await storage.keep([])).toBe(true);
    expect(await found()).toEqual({ layouts: "two" });
  },
);

test("a write at the program's end is immediate, and no earlier write replaces its result", async () => {
  const storage = start();
  await storage.keep([["layouts", "one"]]);
  held.set(file, 1);
  const underWay = storage.keep([["layouts", "two"]]);
  await vi.waitFor(() => expect(held.get(file)).toBe(0));
  storage.keep([["layouts", "three"]]);
  expect(storage.keepNow()).toBe(true);
  await underWay;
  expect(await found()).toEqual({ layouts: "three" });
});

test("a damaged file is renamed, and the browser's data is used instead", async () => {
  writeFileSync(file, '{"layouts":');
  const storage = start();
  expect(await storage.all()).toBeNull();
  expect(await storage.keep([["layouts", "the browser's"]])).toBe(true);
  expect(readdirSync(folder).sort()).toEqual(["page-storage.json", "page-storage.json.unread"]);
});
