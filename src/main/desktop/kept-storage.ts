import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { app } from "electron";
import type { KeptText } from "../../page-api/types";
import { warn } from "../log/logger";
import { messageOf } from "../log/message-of";
import { discard, patiently } from "../patient-files";

const DELAY_MS = 300;
const OWNER_ONLY = 0o600;

/**
 * Stores the page's data in a file that is only replaced as a whole. localStorage contains the same data, but when the
 * disk is full, it accepts every change and later loses data without any error.
 */
export function createKeptStorage(folder: () => string) {
  const path = () => join(folder(), "page-storage.json");
  const texts = new Map<string, string>();
  const all = () => JSON.stringify(Object.fromEntries(texts));
  let reading: Promise<void> | undefined;
  let changes = 0;
  /** The number of changes that are on the disk. */
  let stored = 0;
  let hasFailed = false;
  let next: Promise<boolean> | undefined;
  let last: Promise<unknown> = Promise.resolve();

  async function read(): Promise<void> {
    try {
      await patiently(() => {
        for (const [key, text] of Object.entries(JSON.parse(readFileSync(path(), "utf8"))))
          texts.set(key, String(text));
      });
    } catch (failure) {
      if ((failure as NodeJS.ErrnoException).code === "ENOENT") return;
      warn("window", "what the page had kept can't be read:", messageOf(failure));
      await patiently(() => renameSync(path(), `${path()}.unread`)).catch(() => {});
    }
  }

  async function write(): Promise<boolean> {
    if (stored === changes) return true;
    const upTo = changes;
    const temporary = `${path()}.tmp`;
    try {
      await writeFile(temporary, all(), { mode: OWNER_ONLY, flush: true });
      // `keepNow` may have written newer changes in the meantime. Don't replace them with older ones.
      await patiently(() => stored < upTo && renameSync(temporary, path()));
      stored = Math.max(stored, upTo);
      hasFailed = false;
    } catch (failure) {
      if (!hasFailed) warn("window", "what the page keeps can't be written:", messageOf(failure));
      hasFailed = true;
    } finally {
      await discard(temporary);
    }
    return stored >= upTo;
  }

  return {
    /** Returns the stored data as JSON, or null if no page has stored anything yet. */
    async all(): Promise<string | null> {
      reading ??= read();
      await reading;
      return texts.size > 0 ? all() : null;
    },
    /** Stores the changes. Resolves to true if all changes up to now are on the disk. */
    async keep(changed: readonly KeptText[]): Promise<boolean> {
      for (const [key, text] of changed) {
        if (text === (texts.get(key) ?? null)) continue;
        if (text === null) texts.delete(key);
        else texts.set(key, text);
        changes += 1;
      }
      if (stored === changes) return true;
      next ??= last
        .then(() => setTimeout(DELAY_MS))
        .then(() => {
          next = undefined;
          const writing = write();
          last = writing;
          return writing;
        });
      return next;
    },
    /**
     * Writes all changes synchronously. Call when the program must exit immediately. Returns false if the write failed.
     */
    keepNow(): boolean {
      if (stored === changes) return true;
      const temporary = `${path()}.last`;
      try {
        writeFileSync(temporary, all(), { mode: OWNER_ONLY, flush: true });
        renameSync(temporary, path());
        stored = changes;
        return true;
      } catch {
        void discard(temporary);
        return false;
      }
    },
  };
}

export const keptStorage = createKeptStorage(() => app.getPath("userData"));
