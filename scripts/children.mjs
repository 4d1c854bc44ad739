// Starts the programs of a test or benchmark run. Their temporary folder is deleted when the run ends, even if the user
// stops it.
import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const ROOT = fileURLToPath(new URL("..", import.meta.url));

/** The folder for temporary files. On macOS it is in /tmp, because the path of the browser's socket must be short. */
export const TEMP = mkdtempSync(join(process.platform === "darwin" ? "/tmp" : tmpdir(), "kestrova-run-"));
process.on("exit", () => {
  try {
    rmSync(TEMP, { recursive: true, force: true, maxRetries: 10 });
  } catch {
    // A killed program may still be writing to the folder. The run hasn't failed because of that.
  }
});

/** @type {Set<import("node:child_process").ChildProcess>} */
const running = new Set();
let isCutShort = false;
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"])
  process.on(signal, () => {
    isCutShort = true;
    for (const child of running) child.kill();
    // The programs that the children have started end by themselves, but still write files. So wait a second.
    setTimeout(() => process.exit(130), 1_000);
  });

/**
 * Runs a Node.js program. Resolves with its exit code, or never if the user stops the run, so that nothing else starts.
 * @param {string[]} args the program's file first
 * @param {{ env?: NodeJS.ProcessEnv, onOutput?: (chunk: Buffer) => void }} [options] without `onOutput`, the output
 * goes to the screen
 * @returns {Promise<number | null>}
 */
export function runNode(args, { env, onOutput } = {}) {
  const output = onOutput ? "pipe" : "inherit";
  const child = spawn(process.execPath, args, {
    cwd: ROOT,
    stdio: ["ignore", output, output],
    env: { ...process.env, ...env, TMPDIR: TEMP, TEMP, TMP: TEMP },
  });
  running.add(child);
  if (onOutput) for (const stream of [child.stdout, child.stderr]) stream?.on("data", onOutput);
  return new Promise((resolve) => {
    child.on("close", (code) => {
      running.delete(child);
      if (!isCutShort) resolve(code);
    });
  });
}
