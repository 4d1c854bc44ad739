import { readFileSync } from "node:fs";
import { join } from "node:path";
import { verifyManifestSignature } from "./manifest-verify";
import { platformKey } from "./version-text";

const MANIFEST_MAX_CHARACTERS = 65_536;
const SHA256_RE = /^[0-9a-f]{64}$/;

/** Returns the hash that this version's program must have, from its signed manifest. Null without a valid manifest. */
export function signedHash(dir: string, version: string, platform: NodeJS.Platform): string | null {
  const envelope = readJson(join(dir, "manifest.sig.json"), MANIFEST_MAX_CHARACTERS);
  if (!envelope || (envelope.algorithm && envelope.algorithm !== "ed25519")) return null;
  if (!verifyManifestSignature(envelope.payload, envelope.signature)) return null;
  const payload = JSON.parse(envelope.payload as string);
  const hash = payload.artifacts?.[platformKey(platform)]?.sha256;
  return payload.version === version && SHA256_RE.test(String(hash)) ? hash : null;
}

/** Reads a JSON file. Returns null if the file is unreadable, too long, or doesn't contain an object. */
export function readJson(path: string, maxCharacters: number): Record<string, unknown> | null {
  try {
    const text = readFileSync(path, "utf8");
    const value: unknown = text.length <= maxCharacters ? JSON.parse(text) : null;
    return typeof value === "object" ? (value as Record<string, unknown> | null) : null;
  } catch {
    return null;
  }
}
