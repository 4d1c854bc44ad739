import { isRecord } from "./is-record";

/** What the server itself has said against a request. */
export interface Refusal {
  status: number;
  /** Its own name for the reason; empty without one. */
  code: string;
}

/**
 * Who has spoken? Before the server stand gateways, company firewalls and the sign-in pages of hotels. They answer with
 * words of their own, and know neither its users nor what these have there. Takes an answer of the host, or what a failed
 * call was rejected with. Null unless the server itself has refused.
 */
export function refusalOf(answer: unknown): Refusal | null {
  const { status, data, text } = isRecord(answer) ? answer : {};
  const { ok, error } = isRecord(data) ? data : {};
  if (typeof status !== "number" || (status < 400 && ok !== false)) return null;
  // That a session is over may be told in plain words.
  const isOthers = typeof text === "string" && (status === 401 ? /^\s*</ : /\S/).test(text);
  return isOthers ? null : { status, code: typeof error === "string" ? error : "" };
}
