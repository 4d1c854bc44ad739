import { isWindowSeen, onWindowSight } from "../ui/window-sight";
import { type ApiError, soonOrFailed } from "./server/api-client";
import { AuthStore } from "./server/auth-store";
import { steadyNow } from "./when";

type Pause = number | (() => number);

export interface PollSource<T> {
  /**
   * The pause between an answer and the next request, in ms, or a function that returns the length of the next pause.
   * Without `everyMs`, the poll ends after the first answer.
   */
  everyMs?: Pause;
  /**
   * The pause after a failure, before it is doubled (see `slowestMs`). Default: `everyMs`, or 2500 ms if `everyMs`
   * isn't set.
   */
  retryMs?: Pause;
  /**
   * The pause doubles with each failure in a row, even with the first one, up to this limit. Default: 5 minutes.
   * Exception: if `everyMs` is set, the default is no doubling.
   */
  slowestMs?: Pause;
  /** Sends the request. `signal` is aborted when the poll ends, because nobody needs the answer any more. */
  ask(signal: AbortSignal): Promise<T>;
  take?(answer: T): void;
  /** Called after each failure. `failures` counts the failures in a row, including this one. */
  failed?(error: unknown, failures: number): void;
  /**
   * True if requests are also sent while the computer is offline. Set this if the requests need no network, or if the
   * caller must know that no data arrives: `failed` is called only after a request was sent.
   */
  worksOffline?: boolean;
  /**
   * True if the poll pauses while the window is hidden. Don't set this for data that orders need, because trading goes
   * on while the window is hidden.
   */
  restsHidden?: boolean;
}

export interface Poll {
  /**
   * Sends a request now instead of after the usual pause. If a request is still running, sends another one as soon as
   * the running one has ended, because its answer may contain old data.
   */
  askNow(): void;
  /** Sends a request now and drops the answer of a running one. Call this after changing the requested data. */
  askAnew(): void;
  /** Ends the poll. An answer that arrives later is dropped. */
  end(): void;
}

/** The time limit for requests that have none of their own, because a lost answer would otherwise stop the poll. */
const PATIENCE_MS = 60_000;
/** The longest pause after status 429 (too many requests), even if the server asks for a longer one. */
const LONGEST_REST_MS = 60_000;
/** The defaults of `retryMs` and `slowestMs` for a poll without `everyMs`, which ends after its first answer. */
const FIRST_RETRY_MS = 2500;
const SLOWEST_RETRY_MS = 5 * 60_000;

/** Sends the same request again and again until the poll is ended. Failures never end the poll. */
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
  /** Increased by `askAnew`. If this number has changed since a request was sent, the answer is outdated. */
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
      // Catch errors that `take` or `failed` throws, so that the poll goes on.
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
    // The time limit above doesn't count the computer's sleep. If the answer is too old because of that, ask again.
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

  // Ask at once after a new sign-in: without a valid session, all requests failed, so the pauses have grown.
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

/** Repeats a request with growing pauses until it succeeds once. Returns a function that ends the retries. */
export const keepAsking = <T>(ask: () => Promise<T>, take: (answer: T) => void): (() => void) =>
  startPoll({ ask, take }).end;
