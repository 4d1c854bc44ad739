import { DEFAULT_SERVER_ORIGIN } from "../../../src/page-api/hosts";
import type { ApiFetchResult } from "../../../src/page-api/types";
import type { KeyedPath, WritePath } from "../../../src/page-api/writes";
import { awakeNow, serverClock, steadyNow } from "../when";
import { AuthStore } from "./auth-store";

/** The server's address, which is put before relative paths. The address doesn't change until the page is reloaded. */
export const SERVER_ORIGIN: string = originOfHost();

/** The main process refuses larger request bodies, except for pictures in the journal. */
export const MAX_BODY_BYTES = 256 * 1024;
export const bodyBytes = (body: unknown): number => new TextEncoder().encode(JSON.stringify(body)).length;

/** Failed calls are rejected with this plain object, not with an `Error`. */
export interface ApiError {
  /** 0 if the call was aborted or got no readable answer. Undefined if the main process refused to send the request. */
  status?: number;
  message: string;
  data?: Record<string, unknown>;
  /** The answer as a string, if it wasn't JSON. `refusalOf` uses it to tell whether the server itself answered. */
  text?: string;
}

export interface ApiRequestOptions {
  method?: string;
  body?: unknown;
  headers?: Record<string, string>;
  signal?: AbortSignal | undefined;
}

/**
 * Sends a request to the server, once: there is no retry, no time limit and no cache. All requests of the page to the
 * server use this function. Simultaneous reads of the same URL share one answer, so callers must not change the answer.
 */
export async function apiRequest<T = unknown>(path: string, options: ApiRequestOptions = {}): Promise<T> {
  const { method = "GET", body, headers, signal } = options;
  if (signal?.aborted) throw aborted();
  const url = path.startsWith("http") ? path : SERVER_ORIGIN + path;
  const api = globalThis.window?.terminal?.api;
  if (!api) throw { message: "page API missing" } satisfies ApiError;
  const { authenticated, leaving } = AuthStore.getState();
  // During a sign-in, the server may already know the new user while the previous user's terminal is still open. Refuse
  // all requests of this terminal, because its orders would be sent to the new user's account.
  if (authenticated && leaving === "signIn") throw { status: 401, message: "signing in" } satisfies ApiError;
  const request = { url, method, ...(body === undefined ? {} : { body }), ...(headers ? { headers } : {}) };
  const send = () => {
    const askedAt = steadyNow();
    return api.fetch(request).then((answer) => withClockHeard(answer, askedAt), asFailedAnswer);
  };
  const isRead = method === "GET" && body === undefined && !headers;
  const answer = await untilAborted(isRead ? sharedRead(url, send) : sendChange(send), signal);
  if (answer?.ok !== true) {
    // If the request failed only because the user is signing out, never settle the promise. Otherwise, a command whose
    // outcome is unknown would be reported as failed. The page is about to reload, and then checks the outcome.
    if (answer?.status === 401 && AuthStore.getState().leaving === "signOut") return new Promise<never>(() => {});
    throw errorOf(answer);
  }
  if (isUnreadable(answer)) throw { status: 0, message: "unreadable answer" } satisfies ApiError;
  return (answer.data ?? null) as T;
}

/** Returns a header with the request's key. The server carries out only one request with the same key. */
export const idempotent = (key: string) => ({ "X-Idempotency-Key": key });

interface Post {
  <T = unknown>(path: KeyedPath<"POST">, body: unknown, headers: ReturnType<typeof idempotent>): Promise<T>;
  <T = unknown>(
    path: WritePath<"POST">,
    body?: unknown,
    headers?: Record<string, string>,
    signal?: AbortSignal,
  ): Promise<T>;
}

const post: Post = <T>(path: string, body?: unknown, headers?: Record<string, string>, signal?: AbortSignal) =>
  apiRequest<T>(path, { method: "POST", body, ...(headers ? { headers } : {}), signal });

export const apiClient = {
  get: <T = unknown>(path: string, signal?: AbortSignal) => apiRequest<T>(path, { signal }),
  post,
  put: <T = unknown>(path: WritePath<"PUT">, body?: unknown) => apiRequest<T>(path, { method: "PUT", body }),
  patch: <T = unknown>(path: WritePath<"PATCH">, body?: unknown) => apiRequest<T>(path, { method: "PATCH", body }),
  del: <T = unknown>(path: WritePath<"DELETE">) => apiRequest<T>(path, { method: "DELETE" }),
};

/** If a read isn't answered within this time, its answer may be lost, so the next caller sends a new request. */
const SHARED_FOR_MS = 2000;

const reads = new Map<string, { answer: Promise<ApiFetchResult>; since: number }>();

// After a sign-in, the same request can have another answer, so reads from before the sign-in are no longer shared.
AuthStore.subscribe(() => reads.clear());

function sharedRead(url: string, send: () => Promise<ApiFetchResult>): Promise<ApiFetchResult> {
  const running = reads.get(url);
  if (running && awakeNow() - running.since < SHARED_FOR_MS) return running.answer;
  const read = { answer: send(), since: awakeNow() };
  reads.set(url, read);
  void read.answer.then(() => reads.get(url) === read && reads.delete(url));
  return read.answer;
}

/**
 * Sends a change. A read that was sent before the change was answered may return old data, so later callers send a new
 * read instead of sharing the old one.
 */
async function sendChange(send: () => Promise<ApiFetchResult>): Promise<ApiFetchResult> {
  reads.clear();
  const answer = await send();
  reads.clear();
  return answer;
}

/** The time limit for the answer to a poll. A later answer would be out of date. */
const POLL_LIMIT_MS = 15_000;

/**
 * Rejects if there is no answer within `limitMs`. Use this function for polls: the main process waits up to two minutes
 * for an answer, and a lost answer would delay all later requests of the poll for that long.
 */
export function soonOrFailed<T>(answer: Promise<T>, limitMs = POLL_LIMIT_MS): Promise<T> {
  return new Promise((resolve, reject) => {
    const limit = setTimeout(() => reject({ status: 0, message: "timeout" } satisfies ApiError), limitMs);
    answer.then(resolve, reject).finally(() => clearTimeout(limit));
  });
}

/**
 * Returns the HTTP status of a failed request, whether the server or a gateway in between has sent the status. Use
 * `refusalOf` if only a status from the server itself counts.
 */
export function statusOf(error: unknown): number | undefined {
  const status = (error as ApiError | null | undefined)?.status;
  return typeof status === "number" ? status : undefined;
}

function originOfHost(): string {
  const origin: unknown = globalThis.window?.terminal?.app?.appUrl;
  return typeof origin === "string" && origin !== "" ? origin : DEFAULT_SERVER_ORIGIN;
}

/**
 * Returns true for incomplete JSON, and for a web page such as a hotel's sign-in page. Never take such an answer for an
 * empty list or for a successful command.
 */
const isUnreadable = ({ data, text }: ApiFetchResult): boolean => data == null && /^\s*[<{[]/.test(text ?? "");

const aborted = (): ApiError => ({ status: 0, message: "aborted" });

/**
 * Updates `serverClock` with the time in the answer. The server rounds this time down to whole seconds, so it may be up
 * to 1000 ms too early.
 */
function withClockHeard(answer: ApiFetchResult, askedAt: number): ApiFetchResult {
  if (answer?.answeredAt) serverClock.hear(answer.answeredAt, steadyNow() - askedAt + 1000);
  return answer;
}

const asFailedAnswer = (error: unknown): ApiFetchResult => ({
  status: 0,
  ok: false,
  error: error instanceof Error ? error.message : String(error),
});

function errorOf(answer: ApiFetchResult | null | undefined): ApiError {
  const { status, error, text, data } = answer ?? {};
  // The answer may be a gateway's web page, and its HTML must not become an error message.
  const words = answer && isUnreadable(answer) ? "" : text;
  return {
    ...(status === undefined ? {} : { status }),
    message: error || words || `HTTP ${status}`,
    ...(data === null || data === undefined ? {} : { data: data as Record<string, unknown> }),
    ...(text && { text }),
  };
}

/** Rejects as soon as `signal` aborts. The main process still completes the request, but the answer is ignored. */
export function untilAborted<T>(answer: Promise<T>, signal: AbortSignal | undefined): Promise<T> {
  if (!signal) return answer;
  return new Promise((resolve, reject) => {
    const onAbort = () => reject(aborted());
    signal.addEventListener("abort", onAbort, { once: true });
    answer.then(resolve, reject).finally(() => signal.removeEventListener("abort", onAbort));
  });
}
