import { createPrivateKey, createPublicKey, generateKeyPairSync, sign } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

export interface Signer {
  /** The public key in PEM format. */
  publicKey: string;
  /** Returns the signed manifest as the terminal reads it. `more` contains further fields of the manifest. */
  envelope(payload: unknown, more?: { algorithm: string }): Buffer;
}

/** Returns the key that signs the simulated updates. On the first start, creates the key and stores it in `folder`. */
export function createSigner(folder: string): Signer {
  const file = join(folder, "update-signing-key.pem");
  if (!existsSync(file)) {
    mkdirSync(folder, { recursive: true });
    const { privateKey } = generateKeyPairSync("ed25519");
    writeFileSync(file, privateKey.export({ type: "pkcs8", format: "pem" }), { mode: 0o600 });
  }
  const key = createPrivateKey(readFileSync(file, "utf8"));
  return {
    publicKey: createPublicKey(key).export({ type: "spki", format: "pem" }).toString(),
    envelope(payload, more) {
      const text = JSON.stringify(payload);
      const signature = sign(null, Buffer.from(text), key).toString("hex");
      return Buffer.from(JSON.stringify({ payload: text, signature, ...more }));
    },
  };
}
