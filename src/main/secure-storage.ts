import type { SafeStorage } from "electron";

/** The system's protection of small secrets. */
export type SecureStorage = Pick<SafeStorage, "isEncryptionAvailable" | "encryptString" | "decryptString"> &
  Partial<Pick<SafeStorage, "getSelectedStorageBackend">>;

/** Where Linux has no key store, the shell encrypts with a password that is built into it: as good as plain text. */
export function isProtected(storage: SecureStorage): boolean {
  return storage.isEncryptionAvailable() && storage.getSelectedStorageBackend?.() !== "basic_text";
}
