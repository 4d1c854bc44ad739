import { type Poll, type PollSource, startPoll } from "../../../state/poll";
import type { AccountTopic } from "../../../state/server/exchange-writes";
import { steadyNow } from "../../../state/when";
import { type Exchange, followAccount } from "./account-news";

export const POLL_MS = 6000;
/** While the server reports changes by itself, polling is only a fallback. */
const POLL_BESIDE_STREAM_MS = 10_000;
const SLOWEST_MS = 10_000;
/**
 * The server reports several changes at once for an order, and more changes each time a maker run moves its order.
 * These pauses combine several reports into one request.
 */
const EVENTS_PAUSE_MS = 300;
const EVENTS_APART_MS = 1000;

type Source<T> = Omit<PollSource<T>, "everyMs" | "worksOffline" | "slowestMs"> &
  Partial<Pick<PollSource<T>, "everyMs">>;

/**
 * Requests data of an exchange account regularly, and also right after each command from this terminal, and shortly
 * after the server has reported a change of the account.
 */
export function pollAccount<T>(exchange: Exchange, reads: readonly AccountTopic[], source: Source<T>): Poll {
  let isStreaming = false;
  let soon: ReturnType<typeof setTimeout> | undefined;
  let heardAt = Number.NEGATIVE_INFINITY;
  const poll = startPoll({
    everyMs: () => (isStreaming ? POLL_BESIDE_STREAM_MS : POLL_MS),
    slowestMs: SLOWEST_MS,
    // Also send requests while offline, because only a failed request shows that the data is outdated.
    worksOffline: true,
    ...source,
  });
  const listener = {
    setStreaming: (isOn: boolean) => {
      isStreaming = isOn;
    },
    changed: () => {
      soon ??= setTimeout(
        () => {
          soon = undefined;
          heardAt = steadyNow();
          poll.askNow();
        },
        Math.max(EVENTS_PAUSE_MS, heardAt + EVENTS_APART_MS - steadyNow()),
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
