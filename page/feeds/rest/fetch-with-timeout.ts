import { isRecord } from "../../../src/page-api/is-record";
import { steadyNow } from "../../state/when";
import { bitgetClock } from "../bitget-clock";
import { numberOf } from "../numbers";
import { heedRefusal, restMs } from "./rate-limits";

export const FEED_REST_TIMEOUT_MS = 5000;

/**
 * Sends a GET request. Rejects after `timeoutMs`, or when the caller aborts. This time limit also covers `read`,
 * because an exchange can stall while it sends the body. `read` can call `json` to parse the body. If an exchange has
 * reported too many requests, no request is sent for a while, because the exchange could ban the user's address.
 * Meanwhile, `read` gets a response with the status 429.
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
  // Pass an error with a clear text, because the user may read it. The browser's default text names no reason.
  const timer = setTimeout(() => controller.abort(new Error("Timeout")), timeoutMs);
  if (signal?.aborted) abort();
  else signal?.addEventListener("abort", abort, { once: true });
  try {
    const response = await fetch(url, { signal: controller.signal });
    if (!response.ok) heedRefusal(url, response.status, response.headers);
    return await read(response, async () => {
      const answer: unknown = await response.json();
      const waitedMs = steadyNow() - askedAt;
      // If the computer slept in the meantime, the time limit didn't work, and the answer is outdated.
      if (waitedMs > timeoutMs) throw new Error("answered too late");
      if (isRecord(answer)) {
        if (REFUSALS.has(answer.code)) heedRefusal(url, 429);
        // Only Bitget's answers contain this field. For all others, `hear` ignores the missing time.
        bitgetClock.hear(numberOf(answer.requestTime), waitedMs);
      }
      return answer;
    });
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", abort);
  }
}

/** Returns the JSON of an exchange's answer, or null after any error. */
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

/** The codes for "too many requests" of Bitget and OKX, which may come in an answer with the status 200. */
const REFUSALS = new Set<unknown>(["429", "50011"]);
