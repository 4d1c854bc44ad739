import type { SocketStream } from "./socket-stream";

/** Stops the feed. Aborting the signal that was given when subscribing does the same. */
export type FeedUnsubscribe = () => void;

/** A stream that gave up tries again so often, and whenever the machine is back online. */
const STREAM_RENEWAL_MS = 30_000;

export interface FeedOptions {
  signal?: AbortSignal | undefined;
  /** Called when the stream fell silent: what it brought last is old. */
  onSilent?: (() => void) | undefined;
  /** Done again with every renewal. */
  upkeep?: (() => void) | undefined;
}

/**
 * Runs a stream until it is stopped. None gives up for good: else a short loss of the network would leave an old book or
 * price on the screen as if it were the current one.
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
