// Fetches the Electron binary by the package's own script, which checks its sum; npm runs no such scripts here.
import { spawn } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ELECTRON, findElectron } from "./browsers.mjs";

/** It goes with the packages. Whoever waited in vain once, or didn't want to, is not kept waiting again. */
const TRIED = join(ELECTRON, "fetch-tried");
const DOWNLOAD = join(ELECTRON, "download");
const FIRST_LIMIT_MS = 60_000;
const NEXT_LIMIT_MS = 4_000;
const LOOK_MS = 500;

/** Once, where it can run; on failure something else has to show the window, and the next start tries again. */
export async function fetchElectron() {
  if (findElectron() || !suitsNode()) return;
  process.stdout.write("Fetching Electron, some 120 MB, for the terminal's window … ");
  const limit = existsSync(TRIED) ? NEXT_LIMIT_MS : FIRST_LIMIT_MS;
  writeFileSync(TRIED, "");
  const failure = await runInstaller(limit);
  console.log(failure ? `not now (${failure}). Chromium takes its place.` : "done.");
}

/** The oldest Node.js that the package takes stands in it. */
function suitsNode() {
  const { engines } = JSON.parse(readFileSync(join(ELECTRON, "package.json"), "utf8"));
  const [major = 0, minor = 0] = engines.node.match(/\d+/g).map(Number);
  const [ownMajor = 0, ownMinor = 0] = process.versions.node.split(".").map(Number);
  return ownMajor > major || (ownMajor === major && ownMinor >= minor);
}

/**
 * Resolves with the reason when it fails, also when nothing has come for `limit` ms.
 * @param {number} limit
 * @returns {Promise<string | undefined>}
 */
async function runInstaller(limit) {
  // What it takes for the system's temporary folder, so that its download can be watched.
  rmSync(DOWNLOAD, { recursive: true, force: true });
  mkdirSync(DOWNLOAD);
  const env = { ...process.env, TMPDIR: DOWNLOAD, TEMP: DOWNLOAD, TMP: DOWNLOAD };
  const installer = spawn(process.execPath, [join(ELECTRON, "install.js")], {
    env,
    stdio: ["ignore", "ignore", "pipe"],
  });
  let output = "";
  installer.stderr.on("data", (chunk) => {
    output += chunk;
  });
  let size = 0;
  let lastProgress = performance.now();
  let hangs = false;
  const watch = setInterval(() => {
    const now = sizeOf(DOWNLOAD) + sizeOf(join(ELECTRON, "dist"));
    if (now !== size) lastProgress = performance.now();
    size = now;
    hangs = performance.now() - lastProgress > limit;
    if (hangs) installer.kill("SIGKILL");
  }, LOOK_MS);
  const code = await new Promise((resolve) => installer.once("close", resolve));
  clearInterval(watch);
  rmSync(DOWNLOAD, { recursive: true, force: true, maxRetries: 3 });
  if (code === 0) return;
  return hangs ? "nothing comes" : (/^\w*Error: (.*?)(?: for http.*)?$/m.exec(output)?.[1] ?? `it ended with ${code}`);
}

/** @param {string} folder */
function sizeOf(folder) {
  try {
    return readdirSync(folder, { recursive: true, encoding: "utf8" })
      .map((path) => statSync(join(folder, path), { throwIfNoEntry: false })?.size ?? 0)
      .reduce((sum, size) => sum + size, 0);
  } catch {
    // It comes and goes with the installer.
    return 0;
  }
}
