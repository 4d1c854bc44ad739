import { isRecord } from "../../../src/page-api/is-record";
import { steadyNow } from "../../state/when";
import { bitgetClock } from "../bitget-clock";
import { numberOf } from "../numbers";
import { heedRefusal, restMs } from "./rate-limits";

/** What one request to an exchange may take. */
export const FEED_REST_TIMEOUT_MS = 5000;

/**
 * A plain GET that ends with the time limit or with the caller's signal, and rejects as `fetch` does. The limit also
 * holds while `read` takes the body: a venue that stalls there would keep the caller waiting for ever. One that has refused
 * for too many requests isn't asked before its time: it would ban the user's address. `json` reads the answer's body.
 */
export async function fetchWithTimeout<T>(
  url: string,
  timeoutMs: number,
  signal: AbortSignal | undefined,
  read: (response: Response, json: () => Promise<unknown>) => T | Promise<T>,
): Promise<T> {
  if (restMs(url) > 0) return read(new Response(null, { status: 429 }), async () => null);
  const askedAt = steadyNow();
  const controller = new AbortController();
  const abort = () => controller.abort();
  // Users may read the reason: a browser has none but that it has none.
  const timer = setTimeout(() => controller.abort(new Error("Timeout")), timeoutMs);
  if (signal?.aborted) abort();
  else signal?.addEventListener("abort", abort, { once: true });
  try {
    const response = await fetch(url, { signal: controller.signal });
    if (!response.ok) heedRefusal(url, response.status, response.headers);
    return await read(response, async () => {
      const answer: unknown = await response.json();
      const waitedMs = steadyNow() - askedAt;
      // The computer slept, and the timer with it: the answer is one of before.
      if (waitedMs > timeoutMs) throw new Error("answered too late");
      if (isRecord(answer)) {
        if (REFUSALS.has(answer.code)) heedRefusal(url, 429);
        // Only Bitget says it.
        bitgetClock.hear(numberOf(answer.requestTime), waitedMs);
      }
      return answer;
    });
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", abort);
  }
}

/** The JSON of an exchange's answer; null for whatever went wrong with it. */
export async function fetchFeedJson(
  url: string,
  signal?: AbortSignal,
  timeoutMs = FEED_REST_TIMEOUT_MS,
): Promise<unknown> {
  try {
    return await fetchWithTimeout(url, timeoutMs, signal, (response, json) => (response.ok ? json() : null));
  } catch {
    return null;
  }
}

/** Bitget and OKX may also refuse with a code in an answer that counts as a success. */
const REFUSALS = new Set<unknown>(["429", "50011"]);
