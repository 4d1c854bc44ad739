import { isRecord } from "../../../../src/page-api/is-record";
import { bytesToHex, utf8 } from "./bytes";
import { assertWellFormed, CanonicalJsonError, canonicalJson } from "./canonical-json";
import { hasExactly, INTENT_RULES, isIdText, isText, type WhaleIntent } from "./trade-intent";

/** What the user signs to confirm a proposed trade. */
export interface ConfirmationPayload extends WhaleIntent {
  aktionstyp: "confirmation";
  /** A random value, by which the service can recognise a confirmation that was sent twice. */
  nonce: string;
  user_id: string;
  geraet_id: string;
  /** The service rejects the confirmation after this time. */
  ablauf_ts: string;
}

const VALID_MS = 5 * 60_000;
const EXPIRY = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{1,9})?Z$/;

/** The fields are checked in this order, and the error names the first invalid field. */
const RULES = {
  aktionstyp: (value: unknown) => value === "confirmation",
  nonce: isText(16),
  user_id: isIdText,
  geraet_id: isIdText,
  ablauf_ts: (value: unknown) => typeof value === "string" && EXPIRY.test(value),
  ...INTENT_RULES,
} satisfies Record<keyof ConfirmationPayload, (value: unknown) => boolean>;

/**
 * A confirmation that can be signed. `text` is shown to the user, and `bytes` is the same text, which is signed and
 * sent.
 */
export interface Confirmation {
  readonly payload: Readonly<ConfirmationPayload>;
  readonly text: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
}

export function encodeConfirmation(payload: ConfirmationPayload): Confirmation {
  validateConfirmationPayload(payload);
  const text = canonicalJson(payload);
  return { payload, text, bytes: utf8(text) };
}

export function validateConfirmationPayload(value: unknown): void {
  if (!isRecord(value)) throw new CanonicalJsonError("Aktionspayload muss ein Objekt sein");
  if (!hasExactly(value, RULES)) throw new CanonicalJsonError("fehlende oder unbekannte Aktionsfelder");
  for (const [name, rule] of Object.entries(RULES)) {
    const field = value[name];
    if (typeof field === "string") assertWellFormed(field);
    if (!rule(field)) throw new CanonicalJsonError(`ungueltiges Aktionsfeld: ${name}`);
  }
}

export const newNonce = (): string => bytesToHex(crypto.getRandomValues(new Uint8Array(16)));

export const expiryIn5Minutes = (now: number): string => new Date(now + VALID_MS).toISOString();
