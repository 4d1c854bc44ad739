import { randomBytes } from "node:crypto";
import { existsSync, linkSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { WhaleIdentity, WhaleKeyStatus, WhaleNewKey } from "../../page-api/types";
import { discard, patiently } from "../patient-files";
import { isProtected, type SecureStorage } from "../secure-storage";
import { decodeBase64 } from "./base64";
import * as keys from "./whale-keys";

const MAX_SIGN_BYTES = 65_536;
const MAX_TEXT = 128;
const OWNER_ONLY = 0o600;
const NO_ENCRYPTION = "OS-Verschluesselung nicht verfuegbar (fail-closed)";
const KEY_EXISTS = "Geraeteschluessel existiert bereits";

const keyFile = (folder: string) => join(folder, "whale-key.bin");
const identityFile = (folder: string) => join(folder, "whale-identitaet.json");

/** Returns the status of the device key. Never throws, but reports a damaged key as missing. */
export function status(encryption: SecureStorage, folder: string): WhaleKeyStatus {
  const identitaet = identitaetLesen(folder);
  const verschluesselungVerfuegbar = isProtected(encryption);
  let publicKeyB64: string | null = null;
  try {
    const pkcs8 = verschluesselungVerfuegbar ? pkcs8Laden(encryption, folder) : null;
    if (pkcs8) publicKeyB64 = keys.publicRawAusPkcs8(pkcs8).toString("base64");
  } catch {
    // Ignore the error: a key that can't be used is reported as missing.
  }
  return { verschluesselungVerfuegbar, schluesselVorhanden: publicKeyB64 !== null, publicKeyB64, identitaet };
}

/**
 * Creates the device key. `replaces` allows the replacement of an unusable key, for example after a move to another
 * computer. A key that can still sign is never replaced. The old file is renamed, but not deleted.
 */
export async function keyErzeugen(encryption: SecureStorage, folder: string, replaces = false): Promise<WhaleNewKey> {
  if (!isProtected(encryption)) {
    throw new Error("OS-Verschluesselung nicht verfuegbar — kein Schluessel angelegt (fail-closed)");
  }
  if (existsSync(keyFile(folder))) {
    const { schluesselVorhanden, identitaet } = status(encryption, folder);
    if (!replaces || (schluesselVorhanden && identitaet)) throw new Error(KEY_EXISTS);
    await patiently(() => renameSync(keyFile(folder), join(folder, `whale-key-${Date.now()}.bin`)));
  }
  const { pkcs8Der, publicRaw } = keys.neuesSchluesselpaar();
  await schluesselAblegen(folder, encryption.encryptString(pkcs8Der.toString("base64")));
  const keyId = `key-${randomBytes(8).toString("hex")}`;
  const geraetId = `terminal-${randomBytes(8).toString("hex")}`;
  try {
    await identitaetSchreiben(folder, { userId: null, geraetId, keyId, rolle: null });
  } catch (failure) {
    // Delete the new key, because nobody could ever use it without its ids.
    await discard(keyFile(folder));
    throw failure;
  }
  return { keyId, geraetId, publicKeyB64: publicRaw.toString("base64") };
}

/** Stores the user for whom the whale service has registered this device. */
export async function bootstrapAbschliessen(folder: string, userId: unknown, rolle: unknown): Promise<WhaleIdentity> {
  const prepared = identitaetLesen(folder);
  if (!prepared) throw new Error("kein vorbereiteter Geraeteschluessel");
  if (!isShortText(userId) || !isShortText(rolle)) throw new Error("ungueltige Bootstrap-Identitaet");
  const identity = { userId, geraetId: prepared.geraetId, keyId: prepared.keyId, rolle };
  await identitaetSchreiben(folder, identity);
  return identity;
}

export function signiere(encryption: SecureStorage, folder: string, bytesB64: unknown): string {
  if (!isProtected(encryption)) throw new Error(NO_ENCRYPTION);
  const bytes = decodeBase64(bytesB64, MAX_SIGN_BYTES);
  if (!bytes?.length) throw new Error("ungueltige Signier-Eingabe");
  const pkcs8 = pkcs8Laden(encryption, folder);
  if (!pkcs8) throw new Error("kein Geraeteschluessel vorhanden");
  return keys.signiere(pkcs8, bytes).toString("base64");
}

export function identitaetLesen(folder: string): WhaleIdentity | null {
  let record: unknown;
  try {
    record = JSON.parse(readFileSync(identityFile(folder), "utf8"));
  } catch {
    return null;
  }
  if (typeof record !== "object" || record === null || Object.keys(record).length !== 4) return null;
  const { userId, geraetId, keyId, rolle } = record as Record<string, unknown>;
  if (!isShortText(geraetId) || !isShortText(keyId)) return null;
  if (!(userId === null || isShortText(userId)) || !(rolle === null || isShortText(rolle))) return null;
  return { userId, geraetId, keyId, rolle };
}

/**
 * Stores the whole key file in one step, and never replaces another key. An incomplete file, for example after a full
 * disk, would block all later attempts.
 */
async function schluesselAblegen(folder: string, blob: Buffer): Promise<void> {
  const temporary = `${keyFile(folder)}.tmp`;
  try {
    await patiently(() => {
      writeFileSync(temporary, blob, { mode: OWNER_ONLY });
      linkSync(temporary, keyFile(folder));
    });
  } catch (failure) {
    throw (failure as NodeJS.ErrnoException).code === "EEXIST" ? new Error(KEY_EXISTS) : failure;
  } finally {
    void discard(temporary);
  }
}

/** Stores the whole identity file in one step, because an incomplete file would make the key useless. */
async function identitaetSchreiben(folder: string, identity: WhaleIdentity): Promise<void> {
  const temporary = `${identityFile(folder)}.tmp`;
  await patiently(() => {
    writeFileSync(temporary, JSON.stringify(identity, null, 1), { mode: OWNER_ONLY });
    renameSync(temporary, identityFile(folder));
  });
}

/** Returns the private key, or null if there is no key file. Throws if the key is damaged or from another computer. */
function pkcs8Laden(encryption: SecureStorage, folder: string): Buffer | null {
  if (!isProtected(encryption)) throw new Error(NO_ENCRYPTION);
  let blob: Buffer;
  try {
    blob = readFileSync(keyFile(folder));
  } catch {
    return null;
  }
  const pkcs8 = decodeBase64(encryption.decryptString(blob));
  if (!pkcs8) throw new Error("ungueltige Schluesselablage");
  return pkcs8;
}

function isShortText(value: unknown): value is string {
  return typeof value === "string" && value.length >= 1 && value.length <= MAX_TEXT;
}
