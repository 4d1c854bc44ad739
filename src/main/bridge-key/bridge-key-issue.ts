import { KEY_REQUEST_MARKER } from "../../page-api/hosts";
import { refusalOf } from "../../page-api/refusal";
import type { ApiFetchRequest, ApiFetchResult, LifecycleResult } from "../../page-api/types";
import { APP_URL } from "../config";
import { messageOf } from "../log/message-of";
import { isValidBridgeKey } from "./bridge-key-file";

export type IssuedKey = { ok: true; key: string; serverUrl: string | null };
export type IssueFailure = LifecycleResult & { ok: false; reason: string };

/** Network errors that happen before a request reaches the server. */
const NEVER_ARRIVED =
  /^net::ERR_(INTERNET_DISCONNECTED|NAME_|ADDRESS_|CONNECTION_(REFUSED|FAILED|TIMED_OUT)|PROXY_|TUNNEL_|CERT_|SSL_)/;

/**
 * Requests a new key. Only the newest three keys stay valid, so a new key can make another computer's key invalid.
 * `mayHaveRun` is true if the server may have issued a key although the request failed.
 */
export async function issueBridgeKey(
  internalApiFetch: (request: ApiFetchRequest) => Promise<ApiFetchResult>,
): Promise<IssuedKey | (IssueFailure & { mayHaveRun: boolean })> {
  let answer: ApiFetchResult;
  try {
    answer = await internalApiFetch({
      url: `${APP_URL}/api/bridge/keys/issue`,
      method: "POST",
      headers: { "X-Requested-With": KEY_REQUEST_MARKER },
      body: { label: `Terminal-${process.platform}` },
    });
  } catch (error) {
    return { ok: false, reason: "fetch_failed", error: messageOf(error), mayHaveRun: false };
  }
  if (!answer.ok) return { ...failureOf(answer), mayHaveRun: mayHaveRun(answer) };
  const body = (answer.data ?? {}) as { key?: unknown; bridgeKey?: unknown; serverUrl?: unknown };
  const key = body.key ?? body.bridgeKey;
  if (!isValidBridgeKey(key)) return { ok: false, reason: "no_key_from_server", mayHaveRun: true };
  return { ok: true, key, serverUrl: typeof body.serverUrl === "string" ? body.serverUrl : null };
}

function failureOf(answer: ApiFetchResult): IssueFailure {
  const { status = 0, error } = answer;
  if (status === 0) return { ok: false, reason: "fetch_failed", error };
  const refused = refusalOf(answer)?.status;
  if (refused === 401) return { ok: false, reason: "auth_required" };
  if (refused === 403) return { ok: false, reason: "csrf_blocked" };
  if (refused === 429) return { ok: false, reason: "rate_limit" };
  return { ok: false, reason: status >= 500 ? "server_error" : "http_error", status };
}

function mayHaveRun({ status = 0, error = "" }: ApiFetchResult): boolean {
  return status === 0 ? !NEVER_ARRIVED.test(error) : status < 300 || status >= 500;
}
