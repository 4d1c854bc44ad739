import { useRef } from "react";
import { AuthStore } from "../../state/server/auth-store";
import { isSame } from "../../state/storage/join";
import { useAnswer } from "../../state/use-answer";
import { wait } from "../../state/wait";
import { wallNow } from "../../state/when";
import type { EventFailure, EventWindowResult } from "./event-client";

/** Quick changes of the question cost one request. */
const CHANGE_MS = 250;
/** A timer can't wait longer. */
const LONGEST_WAIT_MS = 2_147_483_647;

interface Source<W> {
  /** Another key is another question: nothing of the last answer is shown any more. */
  key: string;
  ask(signal: AbortSignal): Promise<EventWindowResult<W>>;
  everyMs: number;
  /** Asks no more once the server has said that nobody is signed in. */
  endsSignedOut?: boolean;
}

export interface EventLoad<W> {
  /** The last good answer to the present question. */
  window: W | null;
  /** When it came (ms). */
  receivedAt: number;
  /** Why there is nothing newer. */
  failure: EventFailure | null;
  /** After a failure: when the next request goes out by itself (ms); null when none does. */
  nextTryAt: number | null;
  isLoading: boolean;
  reload(): void;
}

interface Events {
  readonly ereignisse: readonly { readonly eventId: string }[];
}

const SIGNED_OUT: EventFailure = { ok: false, reason: "auth" };
const SERVER_SILENT: EventFailure = { ok: false, reason: "offline" };

/** Asks the server for events, again and again. Each answer belongs to the question and the user that it was asked for. */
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
  // What was known stays beside a failure, with its age; but not for somebody whom the server doesn't know any more.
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

/** An event that says what it said before stays the same record: thousands of cards then needn't be drawn anew. */
function withKnownEvents<W extends Events>(window: W, last: W | null | undefined): W {
  const known = new Map(last?.ereignisse.map((event) => [event.eventId, event]));
  const ereignisse = window.ereignisse.map((event) => {
    const before = known.get(event.eventId);
    return isSame(before, event) ? before : event;
  });
  return { ...window, ereignisse };
}

/** Whether the server still refuses, so that a press of a button would ask in vain. */
export const isRateLimited = (failure: EventFailure | null, now: number): boolean =>
  failure?.reason === "rate_limited" && failure.retryAt > now;
