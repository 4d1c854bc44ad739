// Installs the packages of the lock file. Uses only Node.js itself, because it also runs before any package is
// installed.
import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const ROOT = fileURLToPath(new URL("..", import.meta.url));

export function installPackages() {
  if (isCurrent()) return;
  console.log("Installing the packages of the lock file …");
  // With some registries, `npm ci` rejects the lock file as outdated. `npm install` then updates the lock file.
  if (npm("ci") || npm("install")) return;
  throw new Error("The packages could not be installed; npm says why above.");
}

function isCurrent() {
  const locked = lockedPackages("package-lock.json");
  const installed = lockedPackages("node_modules/.package-lock.json");
  // An optional package may be missing, because it can be for another system.
  return Object.entries(locked).every(
    ([path, { version, optional }]) =>
      path === "" || (installed[path] ? installed[path].version === version : optional),
  );
}

/**
 * @param {string} file
 * @returns {Record<string, { version?: string, optional?: boolean }>}
 */
function lockedPackages(file) {
  try {
    return JSON.parse(readFileSync(join(ROOT, file), "utf8")).packages;
  } catch {
    return {};
  }
}

/** @param {string} command */
function npm(command) {
  /** @type {import("node:child_process").SpawnSyncOptions} */
  const options = { cwd: ROOT, stdio: ["ignore", "inherit", "inherit"] };
  // If npm has started this script, use the same npm. Otherwise use the one on the PATH, which needs a shell on
  // Windows.
  const { npm_execpath: program } = process.env;
  const args = [command, "--no-audit", "--no-fund", "--loglevel=error"];
  const run = program
    ? spawnSync(process.execPath, [program, ...args], options)
    : spawnSync("npm", args, { ...options, shell: process.platform === "win32" });
  return run.status === 0;
}
