/*
 * Checks the two manifest checkers against a key pair that is generated for each run. `envelope`
 * signs a payload with the private key, and an environment variable, set again before each test,
 * holds the public key. The terminal check returns its error while the bridge check throws it, so
 * `bridgeError` turns the throw into a value that a table row can compare.
 */
import { generateKeyPairSync, sign } from "node:crypto";
import { beforeEach, expect, test, vi } from "vitest";
import { checkBridgeManifest, verifyTerminalManifest } from "./manifest-verify";

const { publicKey, privateKey } = generateKeyPairSync("ed25519");
/**
 * 64 bytes in base64 are 86 characters and two padding signs, so this passes the pattern without
 * being the hash of a real file.
 */
const SHA512 = `${"A".repeat(86)}==`;
/**
 * The signed `extra` field shows that the check returns only the fields it knows.
 */
const TERMINAL = { version: "0.3.206", filename: "setup.exe", size: 5, sha512: SHA512, extra: 1 };
const BRIDGE = { version: "1.2.3.4", artifacts: {} };

beforeEach(() => {
  vi.stubEnv("KESTROVA_LOCAL_UPDATE_KEY", publicKey.export({ type: "spki", format: "pem" }).toString());
});

/**
 * Changes are applied after signing, so they alter the envelope without renewing the signature. A
 * string payload is signed as it is, so even the broken JSON "{" gets a valid signature and
 * reaches the payload's own parse step.
 */
function envelope(payload: unknown, changes: Record<string, unknown> = {}): string {
  const text = typeof payload === "string" ? payload : JSON.stringify(payload);
  const signature = sign(null, Buffer.from(text), privateKey).toString("hex");
  return JSON.stringify({ payload: text, signature, algorithm: "ed25519", ...changes });
}

const bridgeError = (text: string) => {
  try {
    checkBridgeManifest(text);
    return null;
  } catch (failure) {
    return (failure as Error).message;
  }
};

test("a signed terminal manifest returns its four fields", () => {
  const { extra: _extra, ...payload } = TERMINAL;
  expect(verifyTerminalManifest(Buffer.from(envelope(TERMINAL)))).toEqual({ ok: true, payload });
  expect(verifyTerminalManifest(JSON.parse(envelope(TERMINAL)))).toEqual({ ok: true, payload });
});

// Each row passes the checks before the one it names. The re-indented payload holds the same data,
// but the signature covers the exact text, so it fails. `JSON.stringify` drops an undefined
// algorithm, so that row tests a missing one.
test.each([
  ["{", "manifest_parse_error"],
  ["null", "manifest_shape_invalid"],
  [envelope(TERMINAL, { payload: 1 }), "manifest_shape_invalid"],
  [envelope(TERMINAL, { signature: "A".repeat(128) }), "manifest_signature_shape_invalid"],
  [envelope(TERMINAL, { algorithm: undefined }), "manifest_algo_unsupported"],
  [envelope(TERMINAL, { payload: JSON.stringify(TERMINAL, null, 1) }), "manifest_signature_invalid"],
  [envelope("{"), "manifest_payload_parse_error"],
  [envelope("null"), "manifest_payload_invalid"],
  [envelope({ ...TERMINAL, version: "1.2" }), "manifest_version_invalid"],
  [envelope({ ...TERMINAL, version: "v1.2.3" }), "manifest_version_invalid"],
  [envelope({ ...TERMINAL, filename: "" }), "manifest_filename_invalid"],
  [envelope({ ...TERMINAL, size: 1.5 }), "manifest_size_invalid"],
  [envelope({ ...TERMINAL, size: "5" }), "manifest_size_invalid"],
  [envelope({ ...TERMINAL, sha512: SHA512.slice(0, -1) }), "manifest_sha512_invalid"],
])("an invalid terminal manifest is rejected: %s", (text, error) => {
  expect(verifyTerminalManifest(text)).toEqual({ ok: false, error });
});

// The bridge check is looser than the terminal check: an empty algorithm passes, and a badly
// shaped signature has no code of its own.
test.each([
  [envelope(BRIDGE), null],
  [envelope(BRIDGE, { algorithm: "" }), null],
  [envelope(BRIDGE, { algorithm: "rsa" }), "manifest_algo_unsupported"],
  [envelope(BRIDGE, { signature: "A".repeat(128) }), "manifest_signature_invalid"],
  [envelope({ ...BRIDGE, version: "1..2" }), "manifest_version_invalid"],
  [envelope({ ...BRIDGE, version: "1.2.3.4.5" }), "manifest_version_invalid"],
  [envelope({ version: "1.2" }), "manifest_artifacts_missing"],
])("the error for the bridge manifest %s is %s", (text, error) => {
  expect(bridgeError(text)).toBe(error);
});

test("with a wrong or invalid key, no signature is valid", () => {
  for (const key of ["", "no key"]) {
    vi.stubEnv("KESTROVA_LOCAL_UPDATE_KEY", key);
    expect(verifyTerminalManifest(envelope(TERMINAL))).toEqual({ ok: false, error: "manifest_signature_invalid" });
  }
});
