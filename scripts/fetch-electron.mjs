// Downloads the Electron binary with the package's own script, which verifies the checksum. npm doesn't run such
// scripts here.
import { spawn } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ELECTRON, findElectron } from "./browsers.mjs";

/**
 * This file exists if a download has been tried before. Later tries give up sooner, so that the user doesn't have to
 * wait at each start.
 */
const TRIED = join(ELECTRON, "fetch-tried");
const DOWNLOAD = join(ELECTRON, "download");
const FIRST_LIMIT_MS = 60_000;
const NEXT_LIMIT_MS = 4_000;
const LOOK_MS = 500;

/**
 * Downloads the Electron binary if it is missing and this Node.js supports it. If that fails, Chromium shows the
 * window, and the next start tries again.
 */
export async function fetchElectron() {
  if (findElectron() || !suitsNode()) return;
  process.stdout.write("Fetching Electron, some 120 MB, for the terminal's window … ");
  const limit = existsSync(TRIED) ? NEXT_LIMIT_MS : FIRST_LIMIT_MS;
  writeFileSync(TRIED, "");
  const failure = await runInstaller(limit);
  console.log(failure ? `not now (${failure}). Chromium takes its place.` : "done.");
}

/** Returns true if this Node.js is new enough for Electron. The package's own file names the oldest version. */
function suitsNode() {
  const { engines } = JSON.parse(readFileSync(join(ELECTRON, "package.json"), "utf8"));
  const [major = 0, minor = 0] = engines.node.match(/\d+/g).map(Number);
  const [ownMajor = 0, ownMinor = 0] = process.versions.node.split(".").map(Number);
  return ownMajor > major || (ownMajor === major && ownMinor >= minor);
}

/**
 * Runs the package's download script. Returns the reason if it fails, or if no data has arrived for `limit` ms.
 * @param {number} limit
 * @returns {Promise<string | undefined>}
 */
async function runInstaller(limit) {
  // The script downloads into its temporary folder. Set a folder whose size can be watched.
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
    // The folder can disappear while it is being read, because the script creates and deletes it.
    return 0;
  }
}
