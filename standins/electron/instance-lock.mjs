// Ensures that only one program runs for each data folder. Plain JavaScript, because the start script uses this file
// before anything is built.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { mkdirSync, rmSync } from "node:fs";
import { createServer } from "node:net";
import { resolve } from "node:path";

/** Connects to the process that holds a folder. Exits with code 1 if no process answers. */
const CALL = 'require("node:net").connect(process.argv[1]).on("error", () => process.exit(1)).resume()';

/**
 * Locks the folder for this process. If another process holds the folder, calls that process instead. The lock is an
 * open socket, so the lock always ends with its process, even if the process is killed.
 * @param {string} folder
 * @param {() => void} onCall called when another process wants the folder
 * @returns {boolean} true if this process now holds the folder
 */
export function takeFolder(folder, onCall) {
  mkdirSync(folder, { recursive: true });
  const line = lineOf(folder);
  if (!listen(line, onCall)) {
    if (spawnSync(process.execPath, ["-e", CALL, line]).status !== 1) return false;
    // The process that held the folder was killed, so delete the socket's file.
    clear(line);
    if (!listen(line, onCall)) return false;
  }
  process.once("exit", () => clear(line));
  return true;
}

/**
 * Returns the address of the folder's socket. The process that holds the folder answers there with its process id.
 * Outside Windows, the address is a path, which must be short.
 * @param {string} folder
 */
export function lineOf(folder) {
  const name = `kestrova-${createHash("sha256").update(resolve(folder)).digest("hex").slice(0, 16)}`;
  return process.platform === "win32" ? `\\\\.\\pipe\\${name}` : `/tmp/${name}`;
}

/**
 * Deletes the socket's file. Windows has no such file, and checking for it would already connect to the socket.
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
  // If another process uses the same address, `listening` is false immediately.
  return server
    .on("error", () => {})
    .listen(line)
    .unref().listening;
}
