// One running program per folder. Plain JavaScript, as the starter uses it before anything is built.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { mkdirSync, rmSync } from "node:fs";
import { createServer } from "node:net";
import { resolve } from "node:path";

/** Ends with 1 when nobody is there. */
const CALL = 'require("node:net").connect(process.argv[1]).on("error", () => process.exit(1)).resume()';

/**
 * Takes the folder for this process, or calls the one that holds it. What holds it is an open line, which ends with its
 * process however that ends.
 * @param {string} folder
 * @param {() => void} onCall another process wanted the folder
 * @returns {boolean} whether the folder is ours now
 */
export function takeFolder(folder, onCall) {
  mkdirSync(folder, { recursive: true });
  const line = lineOf(folder);
  if (!listen(line, onCall)) {
    if (spawnSync(process.execPath, ["-e", CALL, line]).status !== 1) return false;
    // Its holder was killed.
    clear(line);
    if (!listen(line, onCall)) return false;
  }
  process.once("exit", () => clear(line));
  return true;
}

/**
 * Where the folder's holder answers with its process id. Systems other than Windows need a short path.
 * @param {string} folder
 */
export function lineOf(folder) {
  const name = `kestrova-${createHash("sha256").update(resolve(folder)).digest("hex").slice(0, 16)}`;
  return process.platform === "win32" ? `\\\\.\\pipe\\${name}` : `/tmp/${name}`;
}

/**
 * On Windows nothing is left of a line, and to look for it would be a call.
 * @param {string} line
 */
function clear(line) {
  if (process.platform !== "win32") rmSync(line, { force: true });
}

/**
 * @param {string} line
 * @param {() => void} onCall
 */
function listen(line, onCall) {
  const server = createServer((caller) => {
    caller.on("error", () => {}).end(`${process.pid}`);
    onCall();
  });
  // That another process holds the line shows at once.
  return server
    .on("error", () => {})
    .listen(line)
    .unref().listening;
}
