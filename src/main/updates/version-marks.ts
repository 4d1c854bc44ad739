import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** What a version's folder says of it beside its program. Each mark holds the time at which it was set. */
const BAD = ".bad";
const RAN = ".ran";
const BAD_MARKER_TTL_MS = 7 * 24 * 60 * 60 * 1000;

/** It never got ready here. */
export const markBad = (dir: string): void => mark(dir, BAD);
/** It has just got ready. */
export const markRan = (dir: string): void => mark(dir, RAN);
export const hasRun = (dir: string): boolean => existsSync(join(dir, RAN));

/** An expired or damaged mark is deleted: it must not block a version for ever. */
export function isMarkedBad(dir: string, onExpired: () => void): boolean {
  if (!existsSync(join(dir, BAD))) return false;
  const age = Date.now() - timeOf(dir, BAD);
  // A time to come was written by a clock that was wrong.
  if (age >= 0 && age <= BAD_MARKER_TTL_MS) return true;
  try {
    rmSync(join(dir, BAD));
  } catch {
    return true;
  }
  onExpired();
  return false;
}

/** The version that got ready last: whatever was installed since has yet to show that it works. */
export function lastRun(found: readonly { version: string; dir: string }[]): string | undefined {
  const ran = found.filter(({ dir }) => hasRun(dir)).sort((a, b) => timeOf(b.dir, RAN) - timeOf(a.dir, RAN));
  return ran[0]?.version;
}

function mark(dir: string, name: string): void {
  if (!existsSync(dir)) return;
  try {
    writeFileSync(join(dir, name), String(Date.now()));
  } catch {
    // The next start decides without it.
  }
}

function timeOf(dir: string, name: string): number {
  try {
    return Number(readFileSync(join(dir, name), "utf8").trim()) || 0;
  } catch {
    return 0;
  }
}
