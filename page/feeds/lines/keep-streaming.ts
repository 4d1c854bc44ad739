import type { SocketStream } from "./socket-stream";

/** Ends the subscription. Aborting the signal that was passed when subscribing has the same effect. */
export type FeedUnsubscribe = () => void;

/** How often a stream that gave up tries to connect again. The stream also tries when the computer is online again. */
const STREAM_RENEWAL_MS = 30_000;

export interface FeedOptions {
  signal?: AbortSignal | undefined;
  /** Called when the stream no longer receives data, so the last data may be outdated. */
  onSilent?: (() => void) | undefined;
  /**
   * Called every 30 s. Should load the other data that the stream needs, such as contract sizes, if an earlier attempt
   * has failed.
   */
  upkeep?: (() => void) | undefined;
}

/**
 * Runs a stream until it is stopped. Restarts a stream that gave up: otherwise, after a short loss of the network, an
 * old book or price would stay on the screen as if it were current.
 */
export function keepStreaming(stream: SocketStream<never> | undefined, options: FeedOptions): FeedUnsubscribe {
  const { signal, onSilent, upkeep } = options;
  if (!stream?.isAvailable() || signal?.aborted) return () => {};
  if (onSilent) stream.onClose(onSilent);
  const renew = (isFresh: boolean) => {
    upkeep?.();
    stream.retry({ isFresh });
  };
  const timer = setInterval(() => renew(false), STREAM_RENEWAL_MS);
  const onOnline = () => renew(true);
  window.addEventListener("online", onOnline);
  const stop = () => {
    signal?.removeEventListener("abort", stop);
    window.removeEventListener("online", onOnline);
    clearInterval(timer);
    stream.disconnect();
  };
  signal?.addEventListener("abort", stop, { once: true });
  stream.connect();
  return stop;
}
