import { isRecord } from "./is-record";

/** Describes why the server rejected a request. Not used for rejections by others, such as a company's firewall. */
export interface Refusal {
  status: number;
  /** The server's code for the reason; empty if the server gave none. */
  code: string;
}

/**
 * Returns true if the text of an answer is a web page. The server sends the terminal a web page only if it doesn't have
 * the requested route. Any other web page comes from others. For example, the sign-in page of a hotel's network answers
 * every request with the status 200.
 */
export const isWebPage = (text: string | null | undefined): boolean => /^\s*</.test(text ?? "");

/**
 * Returns the rejection if the server itself refused the request, otherwise null. Gateways, company firewalls and hotel
 * sign-in pages also answer with error codes, but know nothing about the user's account. Exception: the status 429 (too
 * many requests) always counts, because gateways also limit the requests to the server. `answer` is a result from the
 * main process, or the error of a failed call.
 */
export function refusalOf(answer: unknown): Refusal | null {
  const { status, data, text } = isRecord(answer) ? answer : {};
  const { ok, error } = isRecord(data) ? data : {};
  if (typeof status !== "number" || (status < 400 && ok !== false)) return null;
  // The server answers in JSON, and in plain text only for 401. Any other text, such as HTML, comes from others, or from
  // a server that doesn't have the requested route.
  const isOthers = status !== 429 && typeof text === "string" && (status === 401 ? isWebPage(text) : /\S/.test(text));
  return isOthers ? null : { status, code: typeof error === "string" ? error : "" };
}
