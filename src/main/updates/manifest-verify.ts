/*
 * Decides whether a manifest can be believed, and hashes files for comparison with it. Both
 * manifest checks take the same path: parse the envelope, verify the signature over the exact
 * payload text, and only then parse and check the payload. A failed step throws a code as the
 * error's message; the terminal check turns this into a result object, while the bridge check lets
 * it through. The parsed public key is shared by all signature checks.
 */
import { createHash, createPublicKey, type KeyObject, verify } from "node:crypto";
import { createReadStream } from "node:fs";
import { pipeline } from "node:stream/promises";
import { updateKeyPem } from "./update-key";
import { isVersionText } from "./version-text";

/**
 * An Ed25519 signature has 64 bytes, which makes 128 hex digits. The pattern has to be tested
 * before decoding, because `Buffer.from` with "hex" silently stops at the first invalid character.
 */
const SIG_HEX_RE = /^[0-9a-f]{128}$/;
const SHA512_B64_RE = /^[A-Za-z0-9+/]{86}==$/;
/**
 * Exactly three numbers: "0.3.206" passes, but "1.2" and "v1.2.3" don't.
 */
const TERMINAL_VERSION_RE = /^\d+\.\d+\.\d+$/;

export interface TerminalPayload {
  version: string;
  filename: string;
  size: number;
  sha512: string;
}
export type TerminalManifestResult = { ok: true; payload: TerminalPayload } | { ok: false; error: string };

export interface BridgePayload {
  version: string;
  artifacts: Record<string, unknown>;
  /**
   * The two optional fields are passed on unchecked, so their type stays `unknown` and a reader
   * must test it first.
   */
  minTerminalVersion?: unknown;
  protocol?: unknown;
}
/**
 * The signed text and its signature. The text is stored unchanged, because the signature is checked again at every
 * start.
 */
export interface SignedEnvelope {
  payload: string;
  signature: string;
  algorithm: "ed25519";
}

/** Returns true if the signature is valid. Returns false for every problem, such as an invalid key. */
export function verifyManifestSignature(payload: unknown, signature: unknown): boolean {
  if (typeof payload !== "string" || typeof signature !== "string" || !SIG_HEX_RE.test(signature)) return false;
  try {
    // The digest name is null because Ed25519 does its own hashing. A key that can't be parsed
    // throws inside this `try`, so it counts as an invalid signature.
    return verify(null, Buffer.from(payload, "utf8"), publicKey(updateKeyPem()), Buffer.from(signature, "hex"));
  } catch {
    return false;
  }
}

export function verifyTerminalManifest(raw: unknown): TerminalManifestResult {
  try {
    return { ok: true, payload: terminalPayload(raw) };
  } catch (failure) {
    return { ok: false, error: (failure as Error).message };
  }
}

/** Checks the signature and the content of a bridge manifest. Throws an error with a code as its message. */
export function checkBridgeManifest(body: Buffer | string): { payload: BridgePayload; outer: SignedEnvelope } {
  const envelope = asRecord(parse(body.toString(), "manifest_parse_error"));
  const { payload: text, signature, algorithm } = envelope ?? {};
  if (typeof text !== "string" || typeof signature !== "string") throw new Error("manifest_shape_invalid");
  // A missing or empty algorithm is accepted here, and the returned envelope then names "ed25519"
  // explicitly.
  if (algorithm && algorithm !== "ed25519") throw new Error("manifest_algo_unsupported");
  // This must come before the payload is parsed, so that no field of an unsigned text is used.
  if (!verifyManifestSignature(text, signature)) throw new Error("manifest_signature_invalid");
  const payload = asRecord(parse(text, "manifest_payload_parse_error"));
  if (!isVersionText(payload?.version)) throw new Error("manifest_version_invalid");
  // Only the container is checked here. `signedHash` later looks up the entry for one platform and
  // tests the form of its hash.
  if (!asRecord(payload?.artifacts)) throw new Error("manifest_artifacts_missing");
  return { payload: payload as unknown as BridgePayload, outer: { payload: text, signature, algorithm: "ed25519" } };
}

/** Returns the hash in standard base64, because electron-updater's own feed file has the same format. */
export const sha512Base64File = (path: string) => hashFile(path, "sha512", "base64");
/**
 * Lower-case hex is the form that the pattern in `signedHash` accepts.
 */
export const sha256File = (path: string) => hashFile(path, "sha256", "hex");

async function hashFile(path: string, algorithm: string, encoding: "base64" | "hex"): Promise<string> {
  const hash = createHash(algorithm);
  // Streaming keeps a large installer out of memory. A read error rejects here, so a partly read
  // file never gets a digest.
  await pipeline(createReadStream(path), hash);
  return hash.digest(encoding);
}

function terminalPayload(raw: unknown): TerminalPayload {
  const isText = typeof raw === "string" || raw instanceof Uint8Array;
  // Text and bytes are parsed as JSON, while any other value is taken as an envelope that is
  // already parsed.
  const envelope = asRecord(isText ? parse(Buffer.from(raw as string).toString(), "manifest_parse_error") : raw);
  if (typeof envelope?.payload !== "string") throw new Error("manifest_shape_invalid");
  const { payload: text, signature, algorithm } = envelope;
  // The shape is tested here as well as in `verifyManifestSignature`, so that a malformed
  // signature gets a different code from a wrong one.
  if (typeof signature !== "string" || !SIG_HEX_RE.test(signature)) throw new Error("manifest_signature_shape_invalid");
  if (algorithm !== "ed25519") throw new Error("manifest_algo_unsupported");
  if (!verifyManifestSignature(text, signature)) throw new Error("manifest_signature_invalid");

  const payload = asRecord(parse(text, "manifest_payload_parse_error"));
  if (!payload) throw new Error("manifest_payload_invalid");
  const { version, filename, size, sha512 } = payload;
  if (typeof version !== "string" || !TERMINAL_VERSION_RE.test(version)) throw new Error("manifest_version_invalid");
  if (typeof filename !== "string" || filename === "") throw new Error("manifest_filename_invalid");
  if (typeof size !== "number" || !Number.isInteger(size) || size <= 0) throw new Error("manifest_size_invalid");
  if (typeof sha512 !== "string" || !SHA512_B64_RE.test(sha512)) throw new Error("manifest_sha512_invalid");
  // A new object with four fields drops everything else that the payload contains.
  return { version, filename, size, sha512 };
}

/**
 * Holds only the last key, together with its PEM text. A changed text is parsed again; if that
 * throws, the old entry stays but isn't used for the new text.
 */
let parsedKey: { pem: string; key: KeyObject } | null = null;

function publicKey(pem: string): KeyObject {
  if (parsedKey?.pem !== pem) parsedKey = { pem, key: createPublicKey(pem) };
  return parsedKey.key;
}

function parse(text: string, code: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error(code);
  }
}

/**
 * Arrays pass too, so callers still have to check each field that they read.
 */
const asRecord = (value: unknown): Record<string, unknown> | null =>
  typeof value === "object" && value !== null ? (value as Record<string, unknown>) : null;
