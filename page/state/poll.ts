import { isWindowSeen, onWindowSight } from "../ui/window-sight";
import { type ApiError, soonOrFailed } from "./server/api-client";
import { AuthStore } from "./server/auth-store";
import { steadyNow } from "./when";

type Pause = number | (() => number);

export interface PollSource<T> {
  /** From an answer to the next question; a function is asked each time. Without it, one answer is enough. */
  everyMs?: Pause;
  /** The same after a failure, where it isn't to wait as long. */
  retryMs?: Pause;
  /** The pause doubles with each failure in a row, up to this. Without it, it stays the same. */
  slowestMs?: Pause;
  /** The signal tells that nobody waits for the answer any more. */
  ask(signal: AbortSignal): Promise<T>;
  take?(answer: T): void;
  /** `failures` in a row, this one included. */
  failed?(error: unknown, failures: number): void;
  /** For what this computer answers itself, and for what must be known to be old. */
  worksOffline?: boolean;
  /** For what is only looked at. Never for what money depends on: a hidden terminal goes on trading. */
  restsHidden?: boolean;
}

export interface Poll {
  /** Asks without the pause; after a request that runs, since its answer may be older than the reason to ask. */
  askNow(): void;
  /** What is asked about has just been changed: an answer that is still to come from before is dropped. */
  askAnew(): void;
  /** An answer that comes later is dropped. */
  end(): void;
}

/** Requests limit themselves. This is for the one that forgot to: it must not be the last. */
const PATIENCE_MS = 60_000;
/** A server that has had too many requests says how long it takes no more. Nobody is kept in the dark for longer. */
const LONGEST_REST_MS = 60_000;
/** For what is asked until it is known. */
const FIRST_RETRY_MS = 2500;
const SLOWEST_RETRY_MS = 5 * 60_000;

/** Asks at once, then again and again until it is ended: one request at a time, and no failure is the last word. */
export function startPoll<T>(source: PollSource<T>): Poll {
  const { everyMs, retryMs = everyMs ?? FIRST_RETRY_MS, ask, take, failed } = source;
  const {
    slowestMs = everyMs === undefined ? SLOWEST_RETRY_MS : 0,
    worksOffline = false,
    restsHidden = false,
  } = source;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let failures = 0;
  let restMs = 0;
  let isAsking = false;
  let isWanted = false;
  let isResting = false;
  const ending = new AbortController();
  /** Raised by whatever makes older answers worthless. */
  let turn = 0;

  const run = async () => {
    clearTimeout(timer);
    isResting = restsHidden && !isWindowSeen();
    if (ending.signal.aborted || isResting) return;
    if (isAsking) {
      isWanted = true;
      return;
    }
    if (worksOffline || navigator.onLine !== false) {
      isAsking = true;
      isWanted = false;
      const asked = turn;
      // A listener that breaks must not end the poll.
      await attempt().catch(console.error);
      if (asked !== turn) return;
      isAsking = false;
    }
    if (ending.signal.aborted) return;
    if (isWanted) void run();
    else {
      const pause = msOf((failures === 0 && everyMs) || retryMs);
      timer = setTimeout(run, Math.max(pause, restMs, Math.min(pause * 2 ** failures, msOf(slowestMs))));
    }
  };
  const attempt = async () => {
    let answer: T;
    const asked = turn;
    const askedAt = steadyNow();
    const isLate = () => ending.signal.aborted || asked !== turn;
    try {
      answer = await soonOrFailed(ask(ending.signal), PATIENCE_MS);
    } catch (error) {
      if (isLate()) return;
      failures += 1;
      restMs = restOf(error);
      failed?.(error, failures);
      return;
    }
    if (isLate()) return;
    // The computer slept, and the limit with it: this is an answer of before.
    if (steadyNow() - askedAt > PATIENCE_MS) {
      isWanted = true;
      return;
    }
    failures = 0;
    restMs = 0;
    if (everyMs === undefined) end();
    take?.(answer);
  };
  const end = () => {
    ending.abort();
    clearTimeout(timer);
    unfollow();
    window.removeEventListener("online", askNow);
    unwatch();
  };
  const askNow = () => {
    failures = 0;
    void run();
  };

  // While a session had run out, the pauses grew.
  const unfollow = AuthStore.subscribe((user, last) => {
    if (last.leaving === "signIn" && user.leaving === null) askNow();
  });
  window.addEventListener("online", askNow);
  const unwatch = onWindowSight(() => isResting && askNow());
  void run();
  return {
    askNow,
    askAnew: () => {
      turn += 1;
      isAsking = false;
      askNow();
    },
    end,
  };
}

function restOf(error: unknown): number {
  const { status, data } = (error ?? {}) as Partial<ApiError>;
  const seconds = status === 429 ? Number(data?.resetSeconds) : 0;
  return seconds > 0 ? Math.min(LONGEST_REST_MS, seconds * 1000) : 0;
}

const msOf = (pause: Pause) => (typeof pause === "function" ? pause() : pause);

/** Repeats a request with growing pauses until it succeeds once. Answers how to give up. */
export const keepAsking = <T>(ask: () => Promise<T>, take: (answer: T) => void): (() => void) =>
  startPoll({ ask, take }).end;
