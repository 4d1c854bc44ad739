import { rmSync } from "node:fs";
import { setTimeout } from "node:timers/promises";

const PAUSE_MS = 100;
const MOST_TRIES = 50;
/**
 * The errors that Windows reports for a file that another program has open, and for the folder that contains the file.
 */
const HELD: readonly unknown[] = ["EPERM", "EACCES", "EBUSY", "ENOTEMPTY"];

/**
 * Repeats a file operation for some seconds if another program blocks the file. On Windows, virus scanners and backups
 * open new files for a moment, and nobody can rename or delete the files during this time. The first attempt runs
 * synchronously.
 */
export async function patiently(act: () => unknown): Promise<void> {
  for (let tries = 1; ; tries++) {
    try {
      act();
      return;
    } catch (failure) {
      if (tries === MOST_TRIES || !HELD.includes((failure as NodeJS.ErrnoException).code)) throw failure;
    }
    await setTimeout(PAUSE_MS);
  }
}

/** Deletes a file, or a folder with its contents. Never throws. */
export async function discard(path: string): Promise<void> {
  await patiently(() => rmSync(path, { recursive: true, force: true })).catch(() => {});
}
