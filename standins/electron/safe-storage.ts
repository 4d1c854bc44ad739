/*
 * Encrypts and decrypts strings with one key, which is decoded from the settings once, at load.
 * Both directions share a layout: the nonce, the tag, then the encrypted text. A change to one
 * direction must be made in the other too.
 */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import type { SafeStorage } from "electron";
import { SETTINGS } from "./settings";

const CIPHER = "aes-256-gcm";
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

const key = SETTINGS.secureKey ? Buffer.from(SETTINGS.secureKey, "base64") : undefined;

function needKey(): Buffer {
  if (!key) throw new Error("Encryption is not available.");
  return key;
}

/**
 * Simulates the encrypted storage. It is available only if a test provides a key, because the system's key store isn't
 * used.
 */
export const safeStorage = {
  isEncryptionAvailable: () => key !== undefined,
  encryptString(text) {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv(CIPHER, needKey(), nonce);
    const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    // A text of 5 bytes becomes 12 + 16 + 5 = 33 bytes.
    return Buffer.concat([nonce, cipher.getAuthTag(), body]);
  },
  decryptString(bytes) {
    const decipher = createDecipheriv(CIPHER, needKey(), bytes.subarray(0, NONCE_BYTES));
    // The tag must be set before `final`, which throws if the bytes were changed or another key
    // encrypted them.
    decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
    return decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES)).toString("utf8") + decipher.final("utf8");
  },
  getSelectedStorageBackend: () => (key ? "gnome_libsecret" : "unknown"),
} satisfies Pick<
  SafeStorage,
  "isEncryptionAvailable" | "encryptString" | "decryptString" | "getSelectedStorageBackend"
>;
