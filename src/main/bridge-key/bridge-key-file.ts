import { existsSync, readFileSync, renameSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { BridgeLog } from "../log/bridge-log";
import { messageOf } from "../log/message-of";
import { discard, patiently } from "../patient-files";
import { isProtected, type SecureStorage } from "../secure-storage";

const PERSISTED_KEY_FILE = "bridge-key.enc";

export interface BridgeKey {
  key: string;
  /** The bridge server that came with the key. */
  serverUrl: string | null;
  /** Whom it was issued to; null when nobody knew. */
  userId: string | null;
  standing: KeyStanding;
}

/** Whether the server has ever let it in. Until then it is "new", or "renewed" when it replaced one that was let in no more. */
export type KeyStanding = (typeof STANDINGS)[number];
const STANDINGS = ["new", "renewed", "accepted"] as const;

export interface BridgeKeyFile {
  load(): BridgeKey | null;
  save(key: BridgeKey): Promise<void>;
  /** The key is not loaded again from now on. Completes once it is gone from the disk, or can't be deleted. */
  delete(): Promise<void>;
}

export function isValidBridgeKey(key: unknown): key is string {
  return typeof key === "string" && /^[\0-\x7f]{16,256}$/.test(key);
}

/** Keeps the key across runs, encrypted by the system. Without such encryption nothing is read or written. */
export function createBridgeKeyFile(
  encryption: SecureStorage,
  folder: () => string,
  log: Pick<BridgeLog, "warn">,
): BridgeKeyFile {
  const path = () => join(folder(), PERSISTED_KEY_FILE);
  const temporaryPath = () => `${path()}.tmp`;
  /** Another program may hold the files up for seconds, in which only the newest wish for them counts. */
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

/** What can't be deleted yet is emptied: its user has signed out, and the next one must not trade with his key. */
function remove(file: string): void {
  try {
    rmSync(file, { force: true });
  } catch (failure) {
    truncateSync(file);
    throw failure;
  }
}

const textOrNull = (value: unknown) => (typeof value === "string" ? value : null);
