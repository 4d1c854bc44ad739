/** What one request to an exchange may take. */
export const FEED_REST_TIMEOUT_MS = 5000;

/**
 * A plain GET that ends with the time limit or with the caller's signal, and rejects as `fetch` does. The limit also
 * holds while `read` takes the body: a venue that stalls there would keep the caller waiting for ever.
 */
export async function fetchWithTimeout<T>(
  url: string,
  timeoutMs: number,
  signal: AbortSignal | undefined,
  read: (response: Response) => T | Promise<T>,
): Promise<T> {
  const controller = new AbortController();
  const abort = () => controller.abort();
  const timer = setTimeout(abort, timeoutMs);
  if (signal?.aborted) abort();
  else signal?.addEventListener("abort", abort, { once: true });
  try {
    return await read(await fetch(url, { signal: controller.signal }));
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", abort);
  }
}

/** The JSON of an exchange's answer; null for whatever went wrong with it. */
export async function fetchFeedJson(url: string, signal?: AbortSignal): Promise<unknown> {
  try {
    return await fetchWithTimeout(url, FEED_REST_TIMEOUT_MS, signal, (response) =>
      response.ok ? response.json() : null,
    );
  } catch {
    return null;
  }
}
