import type { SafeStorage } from "electron";

/** The operating system's encryption for small secrets. */
export type SecureStorage = Pick<SafeStorage, "isEncryptionAvailable" | "encryptString" | "decryptString"> &
  Partial<Pick<SafeStorage, "getSelectedStorageBackend">>;

/**
 * Returns true if the system protects secrets. On Linux without a key store, Electron encrypts with a password that
 * everybody can read in its code, which is as bad as plain text.
 */
export function isProtected(storage: SecureStorage): boolean {
  return storage.isEncryptionAvailable() && storage.getSelectedStorageBackend?.() !== "basic_text";
}
