import { rmSync } from "node:fs";
import { setTimeout } from "node:timers/promises";

const PAUSE_MS = 100;
const MOST_TRIES = 50;
/** What Windows answers for a file that another program has open, and for the folder that holds it. */
const HELD: readonly unknown[] = ["EPERM", "EACCES", "EBUSY", "ENOTEMPTY"];

/**
 * Virus scanners and backups open new files for moments, in which Windows lets nobody rename or delete them. So what is
 * refused for that is repeated for some seconds. The first try is made before this returns.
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

/** Deletes what nobody needs any more, a folder with all it holds. Never fails. */
export async function discard(path: string): Promise<void> {
  await patiently(() => rmSync(path, { recursive: true, force: true })).catch(() => {});
}
