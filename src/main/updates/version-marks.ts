import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/**
 * Names of the files that mark a version as bad, or as one that has run successfully. The files are in the version's
 * folder, and contain the time when they were written.
 */
const BAD = ".bad";
const RAN = ".ran";
const BAD_MARKER_TTL_MS = 7 * 24 * 60 * 60 * 1000;

/** Marks a version of the bridge that has never started successfully on this computer. */
export const markBad = (dir: string): void => mark(dir, BAD);
/** Marks a version of the bridge that has started successfully on this computer. */
export const markRan = (dir: string): void => mark(dir, RAN);
export const hasRun = (dir: string): boolean => existsSync(join(dir, RAN));

/**
 * Returns true if the version is marked as bad. Deletes an expired or damaged mark, so that it can't exclude a version
 * forever.
 */
export function isMarkedBad(dir: string, onExpired: () => void): boolean {
  if (!existsSync(join(dir, BAD))) return false;
  const age = Date.now() - timeOf(dir, BAD);
  // If the time is in the future, the clock was wrong, so the mark doesn't count.
  if (age >= 0 && age <= BAD_MARKER_TTL_MS) return true;
  try {
    rmSync(join(dir, BAD));
  } catch {
    return true;
  }
  onExpired();
  return false;
}

/** Returns the version that last started successfully. Newer versions haven't run yet, so they may not work. */
export function lastRun(found: readonly { version: string; dir: string }[]): string | undefined {
  const ran = found.filter(({ dir }) => hasRun(dir)).sort((a, b) => timeOf(b.dir, RAN) - timeOf(a.dir, RAN));
  return ran[0]?.version;
}

function mark(dir: string, name: string): void {
  if (!existsSync(dir)) return;
  try {
    writeFileSync(join(dir, name), String(Date.now()));
  } catch {
    // Ignore the error: the mark only helps a later start to choose a version.
  }
}

function timeOf(dir: string, name: string): number {
  try {
    return Number(readFileSync(join(dir, name), "utf8").trim()) || 0;
  } catch {
    return 0;
  }
}
