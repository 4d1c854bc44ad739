import { isRecord } from "../../../../src/page-api/is-record";

export class CanonicalJsonError extends Error {}

/**
 * Returns the JSON text of a value in the standard form of RFC 8785. A signature is valid only if both sides produce
 * exactly the same text. Numbers and escapes are written by `JSON.stringify`, as the RFC requires.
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
  // Without a comparer, `sort` compares UTF-16 units, as RFC 8785 requires.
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
