import { type Poll, type PollSource, startPoll } from "../../../state/poll";
import type { AccountTopic } from "../../../state/server/exchange-writes";
import { steadyNow } from "../../../state/when";
import { type Exchange, followAccount } from "./account-news";

const POLL_MS = 6000;
/** While the server reports changes by itself, polling is only a fallback. */
const POLL_BESIDE_STREAM_MS = 10_000;
const SLOWEST_MS = 10_000;
/**
 * The server reports several changes for each order, and each time a maker run moves its order. So after a request for
 * a change, wait this long before the next request, which then covers all changes since.
 */
const EVENTS_APART_MS = 1000;

interface Source<T> extends Omit<PollSource<T>, "everyMs" | "worksOffline"> {
  /** Returns the pause between two requests. `isStreaming` is true while the server reports changes by itself. */
  everyMs?(isStreaming: boolean): number;
}

export const usualPause = (isStreaming: boolean) => (isStreaming ? POLL_BESIDE_STREAM_MS : POLL_MS);

/**
 * Requests data of an exchange account regularly, and also right after each command from this terminal and each change
 * that the server reports. If the server reports many changes, sends at most one request a second for them.
 */
export function pollAccount<T>(exchange: Exchange, reads: readonly AccountTopic[], source: Source<T>): Poll {
  /** Undefined until the server reports changes for the first time. */
  let isStreaming: boolean | undefined;
  let soon: ReturnType<typeof setTimeout> | undefined;
  let heardAt = Number.NEGATIVE_INFINITY;
  const { everyMs = usualPause } = source;
  const poll = startPoll({
    slowestMs: SLOWEST_MS,
    // Also send requests while offline, because only a failed request shows that the data is outdated.
    worksOffline: true,
    ...source,
    everyMs: () => everyMs(isStreaming === true),
  });
  const listener = {
    setStreaming: (isOn: boolean) => {
      const wasInterrupted = isStreaming !== undefined;
      isStreaming = isOn;
      // While the stream is interrupted, changes aren't reported. So don't wait for the end of the current pause.
      if (wasInterrupted) poll.askNow();
    },
    changed: () => {
      soon ??= setTimeout(
        () => {
          soon = undefined;
          heardAt = steadyNow();
          poll.askNow();
        },
        Math.max(0, heardAt + EVENTS_APART_MS - steadyNow()),
      );
    },
    commanded: poll.askAnew,
  };
  const leave = followAccount(exchange, listener, reads);
  return {
    ...poll,
    end: () => {
      leave();
      clearTimeout(soon);
      poll.end();
    },
  };
}
