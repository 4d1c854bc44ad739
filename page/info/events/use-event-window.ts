import { useEffect, useRef, useState } from "react";
import { startPoll } from "../../state/poll";
import { AuthStore } from "../../state/server/auth-store";
import { isSame } from "../../state/storage/join";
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
  /** When the next request goes out by itself (ms); null when none does. */
  nextTryAt: number | null;
  isLoading: boolean;
  reload(): void;
}

interface Events {
  readonly ereignisse: readonly { readonly eventId: string }[];
}

type Answer<W> = Pick<EventLoad<W>, "window" | "receivedAt" | "failure" | "nextTryAt"> & { key: string };

const SIGNED_OUT: EventFailure = { ok: false, reason: "auth" };
const SERVER_SILENT: EventFailure = { ok: false, reason: "offline" };

/** Asks the server for events, again and again. Each answer belongs to the question and the user that it was asked for. */
export function useEventWindow<W extends Events>(source: Source<W>): EventLoad<W> {
  const signIn = AuthStore(({ authenticated, loading, userId }) => `${authenticated}:${loading}:${userId}`);
  const isSignedIn = AuthStore(({ authenticated, loading, leaving }) => authenticated && !loading && !leaving);
  const isChecking = AuthStore((state) => state.loading);
  const isUnconfirmed = AuthStore((state) => state.isUnconfirmed);
  const key = `${signIn} ${source.key}`;
  const [reloads, setReloads] = useState(0);
  const [answer, setAnswer] = useState<Answer<W> | null>(null);
  const [askedFor, setAskedFor] = useState<string | null>(null);
  const latest = useRef(source);
  latest.current = source;
  const hasAsked = useRef(false);
  // A press of the refresh button asks anew.
  useEffect(() => {
    if (!isSignedIn) return;
    const { ask, everyMs, endsSignedOut = false } = latest.current;
    const abort = new AbortController();
    let pause = everyMs;
    const begin = () => {
      const poll = startPoll({
        everyMs: () => pause,
        // Offline is an answer too.
        worksOffline: true,
        ask: () => {
          setAskedFor(key);
          return ask(abort.signal);
        },
        take: (result) => {
          setAskedFor(null);
          const now = Date.now();
          const retryAt = !result.ok && result.reason === "rate_limited" ? result.retryAt : 0;
          pause = Math.min(LONGEST_WAIT_MS, Math.max(everyMs, retryAt - now));
          const isLast = endsSignedOut && !result.ok && result.reason === "auth";
          if (isLast) poll.end();
          const nextTryAt = isLast ? null : now + pause;
          setAnswer((last) =>
            result.ok
              ? { key, window: withKnownEvents(result.window, last?.window), receivedAt: now, failure: null, nextTryAt }
              : { ...keptOf(last, key, result), key, failure: result, nextTryAt },
          );
        },
      });
      return poll.end;
    };
    let end = () => clearTimeout(timer);
    const timer = setTimeout(
      () => {
        hasAsked.current = true;
        end = begin();
      },
      hasAsked.current ? CHANGE_MS : 0,
    );
    return () => {
      end();
      abort.abort();
    };
  }, [isSignedIn, key, reloads]);

  const shown = answer?.key === key ? answer : null;
  const isOut = !isSignedIn && !isChecking;
  return {
    window: shown?.window ?? null,
    receivedAt: shown?.receivedAt ?? 0,
    failure: isOut ? (isUnconfirmed ? SERVER_SILENT : SIGNED_OUT) : (shown?.failure ?? null),
    nextTryAt: shown?.nextTryAt ?? null,
    isLoading: !isOut && (!shown || askedFor === key),
    reload: () => setReloads((count) => count + 1),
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

/** What was known stays beside a failure, with its age; but not for somebody whom the server doesn't know any more. */
function keptOf<W>(last: Answer<W> | null, key: string, failure: EventFailure) {
  if (last?.key !== key || failure.reason === "auth") return { window: null, receivedAt: 0 };
  return { window: last.window, receivedAt: last.receivedAt };
}

/** Whether the server still refuses, so that a press of a button would ask in vain. */
export const isRateLimited = (failure: EventFailure | null, now: number): boolean =>
  failure?.reason === "rate_limited" && failure.retryAt > now;
