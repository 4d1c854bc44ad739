import { useRef } from "react";
import { AuthStore } from "../../state/server/auth-store";
import { isSame } from "../../state/storage/join";
import { useAnswer } from "../../state/use-answer";
import { wait } from "../../state/wait";
import { wallNow } from "../../state/when";
import type { EventFailure, EventWindowResult } from "./event-client";

/** The delay before a request, so that several quick changes of the period cause only one request. */
const CHANGE_MS = 250;
/** The longest delay of a JavaScript timer, in ms. */
const LONGEST_WAIT_MS = 2_147_483_647;

interface Source<W> {
  /** Identifies what is requested. When the key changes, the data of the previous key is no longer shown. */
  key: string;
  ask(signal: AbortSignal): Promise<EventWindowResult<W>>;
  everyMs: number;
  /** True if polling stops once the server has answered that the user isn't signed in. Default: false. */
  endsSignedOut?: boolean;
}

export interface EventLoad<W> {
  /** The last valid answer. Null until there is an answer for the current `key` of `Source`. */
  window: W | null;
  /** The time of the last valid answer, in ms. */
  receivedAt: number;
  /** Why the last request failed. Null if it succeeded. */
  failure: EventFailure | null;
  /** The time of the next automatic request after a failure, in ms. Null if no such request is planned. */
  nextTryAt: number | null;
  isLoading: boolean;
  reload(): void;
}

interface Events {
  readonly ereignisse: readonly { readonly eventId: string }[];
}

const SIGNED_OUT: EventFailure = { ok: false, reason: "auth" };
const SERVER_SILENT: EventFailure = { ok: false, reason: "offline" };

/** Polls the server for events. Returns only answers that belong to the current key and the current user. */
export function useEventWindow<W extends Events>({
  key,
  ask,
  everyMs,
  endsSignedOut = false,
}: Source<W>): EventLoad<W> {
  const signIn = AuthStore(({ authenticated, loading, userId }) => `${authenticated}:${loading}:${userId}`);
  const isSignedIn = AuthStore(({ authenticated, loading, leaving }) => authenticated && !loading && !leaving);
  const isChecking = AuthStore((state) => state.loading);
  const isUnconfirmed = AuthStore((state) => state.isUnconfirmed);
  const hasAsked = useRef(false);
  const last = useRef<W>(undefined);
  let retryMs = everyMs;
  const source = {
    everyMs,
    retryMs: () => retryMs,
    ask: async (signal: AbortSignal) => {
      if (hasAsked.current) await wait(CHANGE_MS);
      hasAsked.current = true;
      const result = await ask(signal);
      const now = wallNow();
      if (result.ok) {
        last.current = withKnownEvents(result.window, last.current);
        return { window: last.current, receivedAt: now };
      }
      const isLast = endsSignedOut && result.reason === "auth";
      const retryAt = result.reason === "rate_limited" ? result.retryAt : 0;
      retryMs = isLast ? LONGEST_WAIT_MS : Math.min(LONGEST_WAIT_MS, Math.max(everyMs, retryAt - now));
      throw { failure: result, nextTryAt: isLast ? null : now + retryMs };
    },
  };
  const { value, fault, isAsking, again } = useAnswer(`${signIn} ${key}`, isSignedIn ? source : null);

  const isOut = !isSignedIn && !isChecking;
  const { failure = null, nextTryAt = null } = (fault ?? {}) as Partial<Pick<EventLoad<W>, "failure" | "nextTryAt">>;
  // After a failure, the old data stays visible. But hide it if the server no longer accepts the user's sign-in.
  const shown = failure?.reason === "auth" ? null : value;
  return {
    window: shown?.window ?? null,
    receivedAt: shown?.receivedAt ?? 0,
    failure: isOut ? (isUnconfirmed ? SERVER_SILENT : SIGNED_OUT) : failure,
    nextTryAt,
    isLoading: !isOut && (isAsking || (value === null && fault === null)),
    reload: again,
  };
}

/** Reuses the object of each event that hasn't changed, so that React needn't render thousands of cards again. */
function withKnownEvents<W extends Events>(window: W, last: W | null | undefined): W {
  const known = new Map(last?.ereignisse.map((event) => [event.eventId, event]));
  const ereignisse = window.ereignisse.map((event) => {
    const before = known.get(event.eventId);
    return isSame(before, event) ? before : event;
  });
  return { ...window, ereignisse };
}

/**
 * Returns true while the server rejects requests because there were too many. Buttons that would send a request are
 * then disabled.
 */
export const isRateLimited = (failure: EventFailure | null, now: number): boolean =>
  failure?.reason === "rate_limited" && failure.retryAt > now;
