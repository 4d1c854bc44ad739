import { type Cookies, session } from "electron";
import { isWebPage, refusalOf } from "../../page-api/refusal";
import type { ApiFetchRequest, ApiFetchResult, AuthStatus } from "../../page-api/types";
import { APP_URL, BRIDGE_STATUS_PATH } from "../config";
import { WiederholDrossel } from "../log/log-quiet";
import { warn } from "../log/logger";
import { within } from "../within";
import { checkRequest, mayFollow } from "./api-rules";
import { type ExchangeAnswer, exchange, headerOf, type SendRequest } from "./http-exchange";
import { isSessionCookie, serverCookies } from "./server-cookies";
import { userNameOf } from "./user-names";

const failures = new WiederholDrossel((line) => warn("api", line));

/**
 * Sends a server request of the page, with the user's cookies. Throws if the request isn't allowed. All other failures
 * are returned as a result.
 */
export async function apiFetch(request: ApiFetchRequest, send?: SendRequest): Promise<ApiFetchResult> {
  const result = await doFetch(request, true, send);
  if (!result.ok) {
    const path = URL.parse(request.url)?.pathname ?? "?";
    const line = [String(request.method ?? "GET").toUpperCase(), path, "→", result.status ?? 0, result.error]
      .filter((part) => part !== undefined)
      .join(" ");
    failures.melde(line, line);
  }
  return result;
}

/** Sends a request of the main process to the server. Unlike the page, the main process may request a bridge key. */
export async function internalApiFetch(request: ApiFetchRequest, send?: SendRequest): Promise<ApiFetchResult> {
  return doFetch(request, false, send);
}

/** The route that says who is signed in. */
export const SESSION_URL = `${APP_URL}/api/auth/session`;

/** Time limits, so that a server that never answers can't block the sign-in or the start of the bridge. */
const STATUS_LIMIT_MS = 10_000;
const NAME_LIMIT_MS = 5_000;

/**
 * Checks whether the user is signed in. Only a 401 or 403 from the server itself means "signed out". If the server
 * didn't answer, `error` contains the reason.
 */
export async function checkAuthStatus(
  fetch = internalApiFetch,
  cookies: Pick<Cookies, "get"> = session.defaultSession.cookies,
  nameOf = userNameOf,
): Promise<AuthStatus> {
  const status = await within(STATUS_LIMIT_MS, fetch({ url: APP_URL + BRIDGE_STATUS_PATH }));
  if (isSignedOut(status)) return { authenticated: false };
  if (!status?.ok || isWebPage(status.text)) {
    const error = status ? (status.error ?? `status_${status.status}`) : "timeout";
    const hasSession = (await serverCookies(cookies).catch(() => [])).some(isSessionCookie);
    return { authenticated: false, error, hasSession };
  }
  const named = await within(NAME_LIMIT_MS, fetch({ url: SESSION_URL }));
  const user = named?.ok ? (named.data as { user?: unknown } | null)?.user : null;
  return { authenticated: true, userId: await nameOf(user) };
}

export function isSignedOut(answer: ApiFetchResult | undefined): boolean {
  const { status } = refusalOf(answer) ?? {};
  return status === 401 || status === 403;
}

async function doFetch(request: ApiFetchRequest, fromPage: boolean, send?: SendRequest): Promise<ApiFetchResult> {
  const { url, ...checked } = checkRequest(request, fromPage);
  const redirects = (target: string) => mayFollow(target, fromPage);
  const answer = await exchange({ ...checked, url: url.href, redirects, cookies: true, cache: "no-cache" }, send);
  if (!answer.failure) return resultOf(answer);
  const errors = {
    timeout: "timeout",
    too_large: "response too large",
    redirect: "redirect not allowed",
    response: answer.message || "response_error",
    network: answer.message || "network_error",
    send: answer.message || "send_error",
    create: answer.message || "send_error",
  };
  return { status: answer.status, ok: false, error: errors[answer.failure] };
}

export function resultOf({ status, headers, body }: ExchangeAnswer): ApiFetchResult {
  const type = headerOf(headers, "content-type").trim();
  const data = type.startsWith("image/")
    ? { bild: body.toString("base64"), contentType: type.split(";")[0]?.trim() }
    : type.includes("application/json")
      ? parseJson(body)
      : null;
  const answeredAt = Date.parse(headerOf(headers, "date"));
  return {
    status,
    ok: status >= 200 && status <= 299,
    data,
    text: data === null ? body.toString("utf8") : null,
    ...(Number.isFinite(answeredAt) && { answeredAt }),
  };
}

function parseJson(body: Buffer): unknown {
  try {
    return JSON.parse(body.toString("utf8"));
  } catch {
    return null;
  }
}
