import { existsSync } from "node:fs";
import { join } from "node:path";

/** @type {Partial<Record<NodeJS.Platform, string>>} */
const FOLDERS = { win32: "win", darwin: "mac" };

/**
 * Returns a message if files of the bridge program are missing, otherwise null. A terminal without the bridge can't
 * trade.
 * @param {string} root
 * @param {NodeJS.Platform} platform
 */
export function missingBridge(root, platform) {
  const folder = join("bridge", FOLDERS[platform] ?? "linux");
  const program = platform === "win32" ? "Brantel-Bridge.exe" : "Brantel-Bridge";
  // The main process also accepts the program's name in lower case.
  const isThere = (/** @type {string} */ file) =>
    [file, file.toLowerCase()].some((name) => existsSync(join(root, folder, name)));
  const missing = [program, "version.json"].filter((file) => !isThere(file));
  if (missing.length === 0) return null;
  return `No package without the bridge program: ${missing.join(" and ")} must lie in ${join(root, folder)}.`;
}
