import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { BridgeLog } from "../log/bridge-log";
import { messageOf } from "../log/message-of";
import { isProtected, type SecureStorage } from "../secure-storage";

const PERSISTED_KEY_FILE = "bridge-key.enc";

export interface BridgeKey {
  key: string;
  /** The bridge server that came with the key. */
  serverUrl: string | null;
  /** Whom it was issued to; null when nobody knew. */
  userId: string | null;
}

export interface BridgeKeyFile {
  load(): BridgeKey | null;
  save(key: BridgeKey): boolean;
  delete(): void;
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

  return {
    load() {
      try {
        if (!isProtected(encryption)) return null;
        rmSync(temporaryPath(), { force: true });
        if (!existsSync(path())) return null;
        const { key, serverUrl, userId } = JSON.parse(encryption.decryptString(readFileSync(path())));
        return isValidBridgeKey(key) ? { key, serverUrl: textOrNull(serverUrl), userId: textOrNull(userId) } : null;
      } catch (error) {
        log.warn("lifecycle", `persisted bridge-key unlesbar (wird ignoriert): ${messageOf(error)}`);
        return null;
      }
    },
    save({ key, serverUrl, userId }) {
      try {
        if (!isProtected(encryption)) return false;
        const record = JSON.stringify({ key, serverUrl, savedAt: Date.now(), userId });
        writeFileSync(temporaryPath(), encryption.encryptString(record), { mode: 0o600 });
        renameSync(temporaryPath(), path());
        return true;
      } catch (error) {
        log.warn("lifecycle", `persisted bridge-key nicht speicherbar: ${messageOf(error)}`);
        return false;
      }
    },
    delete() {
      for (const file of [path, temporaryPath]) {
        try {
          rmSync(file(), { force: true });
        } catch {
          // The next save replaces it.
        }
      }
    },
  };
}

const textOrNull = (value: unknown) => (typeof value === "string" ? value : null);
