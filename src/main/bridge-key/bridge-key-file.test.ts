import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createKeyFixture } from "../testing/bridge-keys";
import { held } from "../testing/held-files";
import { createBridgeKeyFile } from "./bridge-key-file";

vi.mock("node:fs", async (original) => (await import("../testing/held-files")).refuseHeld(await original()));

const KEY = { key: "k".repeat(20), serverUrl: null, userId: "anna", standing: "new" as const };

/** Creates the key file of one program run. `open` opens the same file as a later run would. */
function start() {
  const { encryption, silent, folder, files, dispose } = createKeyFixture();
  onTestFinished(dispose);
  const open = () => createBridgeKeyFile(encryption, () => folder, silent);
  return { file: open(), open, path: join(folder, "bridge-key.enc"), files };
}

test("a key that can't be deleted at the sign-out becomes unusable at once, and is deleted later", async () => {
  const { file, open, path, files } = start();
  await file.save(KEY);
  held.set(path, 2);
  const deleted = file.delete();
  expect(readFileSync(path, "utf8")).toBe("");
  expect([file.load(), open().load()]).toEqual([null, null]);
  await deleted;
  expect(files()).toEqual([]);
});

test("a key that couldn't be stored yet is not stored after its user has signed out", async () => {
  const { file, path, files } = start();
  held.set(path, 1);
  const saved = file.save(KEY);
  await file.delete();
  await saved;
  expect(files()).toEqual([]);
});

test("the next user's key is stored as soon as no other program blocks the file", async () => {
  const { file, open, path } = start();
  await file.save(KEY);
  held.set(path, 3);
  const next = { ...KEY, userId: "ben" };
  await Promise.all([file.delete(), file.save(next)]);
  expect([file.load(), open().load()]).toEqual([next, next]);
});

test("the left-over file of an interrupted save doesn't disturb the next save", async () => {
  const { file, open, path, files } = start();
  writeFileSync(`${path}.tmp`, "half");
  held.set(`${path}.tmp`, 2);
  expect(file.load()).toBeNull();
  await file.save(KEY);
  expect(open().load()).toEqual(KEY);
  expect(files()).toEqual(["bridge-key.enc"]);
});
