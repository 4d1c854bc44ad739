import { existsSync, readFileSync, renameSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { BridgeLog } from "../log/bridge-log";
import { messageOf } from "../log/message-of";
import { discard, patiently } from "../patient-files";
import { isProtected, type SecureStorage } from "../secure-storage";

const PERSISTED_KEY_FILE = "bridge-key.enc";

export interface BridgeKey {
  key: string;
  /** The address of the bridge server that came with the key. */
  serverUrl: string | null;
  /** The user for whom the key was issued; null if the user was unknown. */
  userId: string | null;
  standing: KeyStanding;
}

/**
 * "accepted": the bridge server has accepted the key at least once. "new": not yet. "renewed": not yet, and the key has
 * replaced an earlier key.
 */
export type KeyStanding = (typeof STANDINGS)[number];
const STANDINGS = ["new", "renewed", "accepted"] as const;

export interface BridgeKeyFile {
  load(): BridgeKey | null;
  save(key: BridgeKey): Promise<void>;
  /**
   * Deletes the key, so that `load` returns null at once. Resolves when the file is deleted, or if it can't be deleted.
   */
  delete(): Promise<void>;
}

export function isValidBridgeKey(key: unknown): key is string {
  return typeof key === "string" && /^[\0-\x7f]{16,256}$/.test(key);
}

/**
 * Stores the key between program runs, encrypted by the operating system. Without encryption, nothing is read or
 * written.
 */
export function createBridgeKeyFile(
  encryption: SecureStorage,
  folder: () => string,
  log: Pick<BridgeLog, "warn">,
): BridgeKeyFile {
  const path = () => join(folder(), PERSISTED_KEY_FILE);
  const temporaryPath = () => `${path()}.tmp`;
  /**
   * Other programs can block the files for seconds. Of all calls during this time, only the last save or delete counts.
   */
  let newest = 0;
  let isDeleted = false;
  function newWish() {
    const own = ++newest;
    return (act: () => void) => patiently(() => own === newest && act());
  }

  return {
    load() {
      try {
        if (isDeleted || !isProtected(encryption)) return null;
        void discard(temporaryPath());
        if (!existsSync(path())) return null;
        const { key, serverUrl, userId, standing } = JSON.parse(encryption.decryptString(readFileSync(path())));
        if (!isValidBridgeKey(key)) return null;
        return {
          key,
          serverUrl: textOrNull(serverUrl),
          userId: textOrNull(userId),
          standing: STANDINGS.includes(standing) ? standing : "new",
        };
      } catch (error) {
        log.warn("lifecycle", `persisted bridge-key unlesbar (wird ignoriert): ${messageOf(error)}`);
        return null;
      }
    },
    async save({ key, serverUrl, userId, standing }) {
      try {
        if (!isProtected(encryption)) return;
        const whenFree = newWish();
        isDeleted = false;
        const record = encryption.encryptString(
          JSON.stringify({ key, serverUrl, savedAt: Date.now(), userId, standing }),
        );
        await whenFree(() => {
          writeFileSync(temporaryPath(), record, { mode: 0o600 });
          renameSync(temporaryPath(), path());
        });
      } catch (error) {
        log.warn("lifecycle", `persisted bridge-key nicht speicherbar: ${messageOf(error)}`);
      }
    },
    async delete() {
      isDeleted = true;
      const whenFree = newWish();
      const warn = (error: unknown) =>
        log.warn("lifecycle", `persisted bridge-key nicht loeschbar: ${messageOf(error)}`);
      await Promise.all([path(), temporaryPath()].map((file) => whenFree(() => remove(file)).catch(warn)));
    },
  };
}

/**
 * Deletes the file. If another program blocks the file, empties the file and throws: the key's user has signed out, and
 * the next user must not trade with this key.
 */
function remove(file: string): void {
  try {
    rmSync(file, { force: true });
  } catch (failure) {
    truncateSync(file);
    throw failure;
  }
}

const textOrNull = (value: unknown) => (typeof value === "string" ? value : null);
