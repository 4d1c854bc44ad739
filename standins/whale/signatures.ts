import { createHash, createPublicKey, verify } from "node:crypto";

/** Returns the bytes that a device signs for each request. */
export const requestText = (method: string, path: string, challenge: string, body: string): Buffer =>
  Buffer.from([method, path, challenge, createHash("sha256").update(body).digest("hex")].join("\n"));

/** Checks an Ed25519 signature. `publicKey` is the raw key of 32 bytes in base64. */
export function isSigned(publicKey: string, bytes: Buffer, signature: Buffer): boolean {
  const x = Buffer.from(publicKey, "base64").toString("base64url");
  return verify(null, bytes, createPublicKey({ key: { kty: "OKP", crv: "Ed25519", x }, format: "jwk" }), signature);
}

export const isPublicKey = (value: unknown): value is string =>
  typeof value === "string" && Buffer.from(value, "base64").length === 32;
