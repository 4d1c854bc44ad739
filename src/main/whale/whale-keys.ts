import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, sign, verify } from "node:crypto";

/** The bytes before the 32 bytes of an Ed25519 key, as RFC 8410 defines them. Other formats are rejected. */
const PKCS8_PREFIX = Buffer.from("302e020100300506032b657004220420", "hex");
const SPKI_PREFIX = Buffer.from("302a300506032b6570032100", "hex");
const RAW_BYTES = 32;

export function neuesSchluesselpaar(): { pkcs8Der: Buffer; publicRaw: Buffer } {
  const { privateKey, publicKey } = generateKeyPairSync("ed25519");
  return {
    pkcs8Der: privateKey.export({ type: "pkcs8", format: "der" }),
    publicRaw: spkiZuRaw(publicKey.export({ type: "spki", format: "der" })),
  };
}

export function publicRawAusPkcs8(pkcs8Der: Buffer): Buffer {
  return spkiZuRaw(createPublicKey(pkcs8ZuPrivateKey(pkcs8Der)).export({ type: "spki", format: "der" }));
}

/** Signs exactly these bytes with Ed25519, without hashing them first. */
export function signiere(pkcs8Der: Buffer, bytes: Buffer): Buffer {
  return sign(null, bytes, pkcs8ZuPrivateKey(pkcs8Der));
}

export function verifiziere(publicRaw: Buffer, bytes: Buffer, signature: Buffer): boolean {
  if (publicRaw.length !== RAW_BYTES) throw new Error("Public Key muss 32 Raw-Bytes haben");
  const key = createPublicKey({ key: Buffer.concat([SPKI_PREFIX, publicRaw]), type: "spki", format: "der" });
  return verify(null, bytes, key, signature);
}

export function spkiZuRaw(der: Buffer): Buffer {
  if (!isFramed(der, SPKI_PREFIX)) throw new Error("kein Ed25519-SPKI-DER");
  return der.subarray(SPKI_PREFIX.length);
}

function pkcs8ZuPrivateKey(der: Buffer): KeyObject {
  if (!isFramed(der, PKCS8_PREFIX)) throw new Error("kein Ed25519-PKCS8-DER");
  return createPrivateKey({ key: der, type: "pkcs8", format: "der" });
}

function isFramed(der: Buffer, prefix: Buffer): boolean {
  return der.length === prefix.length + RAW_BYTES && der.subarray(0, prefix.length).equals(prefix);
}
