import { spawn } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { tempFolder } from "../testing/bridge-world";
import { startOnceEnded } from "./app-image";

test.skipIf(process.platform === "win32")("an AppImage starts again only after its last run has ended", async () => {
  const folder = tempFolder();
  const image = join(folder, "Terminal 1.AppImage");
  const told = join(folder, "told");
  writeFileSync(image, `#!/bin/sh\nprintf '%s|' "$@" > '${told}'\n`, { mode: 0o755 });
  const last = spawn("cat");
  startOnceEnded(image, ["--one", "two words"], last.pid);
  await new Promise((resolve) => setTimeout(resolve, 400));
  expect(existsSync(told)).toBe(false);
  last.stdin.end();
  await vi.waitFor(() => expect(readFileSync(told, "utf8")).toBe("--one|two words|"), { timeout: 10_000 });
});
