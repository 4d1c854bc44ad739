import { isRecord } from "../../../../src/page-api/is-record";

export class CanonicalJsonError extends Error {}

/**
 * The one JSON text of a value, as RFC 8785 lays it out: what is signed must read the same on both sides. Numbers and the
 * escapes within texts are those of `JSON.stringify`, which the RFC takes over.
 */
export function canonicalJson(value: unknown): string {
  if (value === null || typeof value === "boolean") return String(value);
  if (typeof value === "string") return textOf(value);
  if (typeof value === "number") {
    if (!Number.isFinite(value)) throw new CanonicalJsonError("NaN und Infinity sind in JCS verboten");
    return JSON.stringify(value);
  }
  if (Array.isArray(value)) return `[${Array.from(value, canonicalJson).join()}]`;
  if (!isRecord(value)) throw new CanonicalJsonError("kein JCS-darstellbarer JSON-Typ");
  // Sorted without a comparer: by UTF-16 units.
  const names = Object.keys(value).sort();
  return `{${names.map((name) => `${textOf(name)}:${canonicalJson(value[name])}`).join()}}`;
}

function textOf(text: string): string {
  assertWellFormed(text);
  return JSON.stringify(text);
}

export function assertWellFormed(text: string): void {
  if (hasLoneSurrogate(text)) throw new CanonicalJsonError("isolierter UTF-16-Surrogat ist kein I-JSON");
}

export const hasLoneSurrogate = (text: string): boolean => /\p{Surrogate}/u.test(text);
