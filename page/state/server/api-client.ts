import { DEFAULT_SERVER_ORIGIN } from "../../../src/page-api/hosts";
import type { ApiFetchResult } from "../../../src/page-api/types";
import type { KeyedPath, WritePath } from "../../../src/page-api/writes";
import { awakeNow, serverClock, steadyNow } from "../when";
import { AuthStore } from "./auth-store";

/** Where relative paths lead; fixed for the life of the page. */
export const SERVER_ORIGIN: string = originOfHost();

/** The host refuses a larger request body (UTF-8, as JSON). */
export const MAX_BODY_BYTES = 256 * 1024;
export const bodyBytes = (body: unknown): number => new TextEncoder().encode(JSON.stringify(body)).length;

/** What every failed call is rejected with: a plain record. */
export interface ApiError {
  /** 0 for an aborted call and a transport failure; absent when the host refused to send the request. */
  status?: number;
  message: string;
  data?: Record<string, unknown>;
  /** What came in place of data: `refusalOf` tells by it who has spoken. */
  text?: string;
}

export interface ApiRequestOptions {
  method?: string;
  body?: unknown;
  headers?: Record<string, string>;
  signal?: AbortSignal | undefined;
}

/**
 * The page's only road to the server. Sends once: no retry, no time limit and no cache of its own. Who reads what another
 * is just reading gets the same answer: it is never to be changed.
 */
export async function apiRequest<T = unknown>(path: string, options: ApiRequestOptions = {}): Promise<T> {
  const { method = "GET", body, headers, signal } = options;
  if (signal?.aborted) throw aborted();
  const url = path.startsWith("http") ? path : SERVER_ORIGIN + path;
  const api = globalThis.window?.terminal?.api;
  if (!api) throw { message: "page API missing" } satisfies ApiError;
  const { authenticated, leaving } = AuthStore.getState();
  // By now another user may have signed in: nobody's orders may go out in his name.
  if (authenticated && leaving === "signIn") throw { status: 401, message: "signing in" } satisfies ApiError;
  const request = { url, method, ...(body === undefined ? {} : { body }), ...(headers ? { headers } : {}) };
  const send = () => {
    const askedAt = steadyNow();
    return api.fetch(request).then((answer) => withClockHeard(answer, askedAt), asFailedAnswer);
  };
  const isRead = method === "GET" && body === undefined && !headers;
  const answer = await untilAborted(isRead ? sharedRead(url, send) : sendChange(send), signal);
  if (answer?.ok !== true) {
    // The session went in the middle of what the user had begun. The next page takes it up as it is written down.
    if (answer?.status === 401 && AuthStore.getState().leaving === "signOut") return new Promise<never>(() => {});
    throw errorOf(answer);
  }
  if (isUnreadable(answer)) throw { status: 0, message: "unreadable answer" } satisfies ApiError;
  return (answer.data ?? null) as T;
}

/** Under which a request is carried out once, however often it arrives. */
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

/** A read that takes longer may never be answered: the next one asks for itself. */
const SHARED_FOR_MS = 2000;

const reads = new Map<string, { answer: Promise<ApiFetchResult>; since: number }>();

// What was answered before a sign-in doesn't hold after it.
AuthStore.subscribe(() => reads.clear());

function sharedRead(url: string, send: () => Promise<ApiFetchResult>): Promise<ApiFetchResult> {
  const running = reads.get(url);
  if (running && awakeNow() - running.since < SHARED_FOR_MS) return running.answer;
  const read = { answer: send(), since: awakeNow() };
  reads.set(url, read);
  void read.answer.then(() => reads.get(url) === read && reads.delete(url));
  return read.answer;
}

/** A read that began before a change may not know of it. */
async function sendChange(send: () => Promise<ApiFetchResult>): Promise<ApiFetchResult> {
  reads.clear();
  const answer = await send();
  reads.clear();
  return answer;
}

/** Above it, what was asked is no news any more. */
const POLL_LIMIT_MS = 15_000;

/**
 * For what is asked again and again: the host waits for two minutes, and so long one answer that never comes would hold
 * up all that follow.
 */
export function soonOrFailed<T>(answer: Promise<T>, limitMs = POLL_LIMIT_MS): Promise<T> {
  return new Promise((resolve, reject) => {
    const limit = setTimeout(() => reject({ status: 0, message: "timeout" } satisfies ApiError), limitMs);
    answer.then(resolve, reject).finally(() => clearTimeout(limit));
  });
}

/** The status of whatever a call was rejected with, whoever gave it: `refusalOf` tells what the server itself said. */
export function statusOf(error: unknown): number | undefined {
  const status = (error as ApiError | null | undefined)?.status;
  return typeof status === "number" ? status : undefined;
}

function originOfHost(): string {
  const origin: unknown = globalThis.window?.terminal?.app?.appUrl;
  return typeof origin === "string" && origin !== "" ? origin : DEFAULT_SERVER_ORIGIN;
}

/**
 * The web page of a hotel's sign-in or of a server under repair, or data that broke off: it says neither that there is
 * nothing nor that something was done.
 */
const isUnreadable = ({ data, text }: ApiFetchResult): boolean => data == null && /^\s*[<{[]/.test(text ?? "");

const aborted = (): ApiError => ({ status: 0, message: "aborted" });

/** It is told in whole seconds. */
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
  // Between terminal and server stand others, who answer with a web page: nobody wants to read its markup.
  const words = answer && isUnreadable(answer) ? "" : text;
  return {
    ...(status === undefined ? {} : { status }),
    message: error || words || `HTTP ${status}`,
    ...(data === null || data === undefined ? {} : { data: data as Record<string, unknown> }),
    ...(text && { text }),
  };
}

/** The host's request runs on after an abort; its late answer is dropped here. */
export function untilAborted<T>(answer: Promise<T>, signal: AbortSignal | undefined): Promise<T> {
  if (!signal) return answer;
  return new Promise((resolve, reject) => {
    const onAbort = () => reject(aborted());
    signal.addEventListener("abort", onAbort, { once: true });
    answer.then(resolve, reject).finally(() => signal.removeEventListener("abort", onAbort));
  });
}
