// Starts the programs of a test or bench run with a temporary folder that goes with the run, also when it is cut short.
import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const ROOT = fileURLToPath(new URL("..", import.meta.url));

/** A browser's socket lies below it and needs a shorter path than macOS gives. */
export const TEMP = mkdtempSync(join(process.platform === "darwin" ? "/tmp" : tmpdir(), "kestrova-run-"));
process.on("exit", () => {
  try {
    rmSync(TEMP, { recursive: true, force: true, maxRetries: 10 });
  } catch {
    // A program that was killed may write to its last breath; the run itself has not failed by that.
  }
});

/** @type {Set<import("node:child_process").ChildProcess>} */
const running = new Set();
let isCutShort = false;
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"])
  process.on(signal, () => {
    isCutShort = true;
    for (const child of running) child.kill();
    // What they started ends by itself then, and writes until it does.
    setTimeout(() => process.exit(130), 1_000);
  });

/**
 * Resolves with the exit code, or never when the run is cut short: nothing may follow then.
 * @param {string[]} args the program's file first
 * @param {{ env?: NodeJS.ProcessEnv, onOutput?: (chunk: Buffer) => void }} [options] without `onOutput` it writes to the screen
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
