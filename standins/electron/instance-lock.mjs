// One running program per folder. Plain JavaScript, as the starter uses it before anything is built.
import { mkdirSync, openSync, readFileSync, rmSync, watch, writeFileSync, writeSync } from "node:fs";
import { join } from "node:path";

const LOCK = "instance.lock";
const CALL = "instance.call";

/**
 * Takes the folder for this process, or calls the one that holds it.
 * @param {string} folder
 * @param {() => void} onCall another process wanted the folder
 * @returns {boolean} whether the folder is ours now
 */
export function takeFolder(folder, onCall) {
  mkdirSync(folder, { recursive: true });
  const lock = join(folder, LOCK);
  const call = join(folder, CALL);
  if (!create(lock)) {
    if (holds(readText(lock))) {
      writeFileSync(call, `${process.pid}`);
      return false;
    }
    // Its holder was killed.
    rmSync(lock, { force: true });
    if (!create(lock)) return false;
  }
  writeFileSync(call, "");
  watch(call, () => {
    if (readText(call) === "") return;
    writeFileSync(call, "");
    onCall();
  }).unref();
  process.once("exit", () => rmSync(lock, { force: true }));
  return true;
}

/** @param {string} lock */
function create(lock) {
  try {
    writeSync(openSync(lock, "wx"), identity(process.pid));
    return true;
  } catch {
    return false;
  }
}

/** @param {string} text */
function holds(text) {
  const pid = Number.parseInt(text, 10);
  try {
    process.kill(pid, 0);
  } catch {
    return false;
  }
  return identity(pid) === text;
}

/**
 * Process ids are used again, so the start time goes with it where the system tells it.
 * @param {number} pid
 */
function identity(pid) {
  const started = readText(`/proc/${pid}/stat`).split(") ").at(-1)?.split(" ")[19] ?? "";
  return `${pid} ${started}`;
}

/** @param {string} file */
function readText(file) {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return "";
  }
}
