import { useEffect, useState } from "react";
import { startPoll } from "../../state/poll";
import { apiClient, statusOf } from "../../state/server/api-client";

/** "loading" only until the first answer; a failure takes away what was there, since nobody knows whether it holds. */
export type ServerData<T> =
  | { state: "loading" }
  /** `isSilent`: the server couldn't be asked; else it has no data for this. */
  | { state: "failed"; isSilent: boolean }
  | { state: "known"; data: T };

const LOADING = { state: "loading" } as const;
/** A failure never waits longer for its next try. */
const RETRY_MS = 60_000;

/**
 * What a route answers, asked at once and again after each pause. `read` checks an answer and throws at one that can't
 * be used; it must be the same function at every render.
 */
export function useServerData<T>(path: string, pauseMs: number, read: (answer: unknown) => T): ServerData<T> {
  const [known, setKnown] = useState<{ path: string; answer: ServerData<T> }>({ path, answer: LOADING });
  useEffect(() => {
    let pause = pauseMs;
    const poll = startPoll({
      everyMs: () => pause,
      // Only a failure takes away what nobody can confirm any more.
      worksOffline: true,
      ask: async () => read(await apiClient.get(path)),
      take: (data) => {
        pause = pauseMs;
        setKnown({ path, answer: { state: "known", data } });
      },
      failed: (error) => {
        pause = Math.min(pauseMs, RETRY_MS);
        setKnown({ path, answer: { state: "failed", isSilent: statusOf(error) !== undefined } });
      },
      restsHidden: true,
    });
    return () => poll.end();
  }, [path, pauseMs, read]);
  return known.path === path ? known.answer : LOADING;
}
