import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { lineOf, takeFolder } from "./instance-lock.mjs";

// Skipped on Windows, where a killed program leaves no socket file behind.
test.skipIf(process.platform === "win32")("a folder is free again when its holder was killed", async () => {
  const folder = mkdtempSync(join(tmpdir(), "lock-"));
  const take = `import(process.argv[1]).then(({ takeFolder }) => takeFolder(process.argv[2], () => console.log("called")))`;
  const lock = join(import.meta.dirname, "instance-lock.mjs");
  const holder = spawn(process.execPath, ["-e", `${take}; setInterval(() => {}, 1000)`, lock, folder]);
  await expect.poll(() => existsSync(lineOf(folder))).toBe(true);
  const called = once(holder.stdout, "data");
  expect(takeFolder(folder, () => {})).toBe(false);
  expect(String(await called)).toBe("called\n");
  holder.kill("SIGKILL");
  await once(holder, "exit");
  expect(takeFolder(folder, () => {})).toBe(true);
});
