import { apiClient, statusOf } from "../../state/server/api-client";
import { useAnswer } from "../../state/use-answer";

/** "loading" only until the first answer; a failure takes away what was there, since nobody knows whether it holds. */
export type ServerData<T> =
  | { state: "loading" }
  /** `isSilent`: the server couldn't be asked; else it has no data for this. */
  | { state: "failed"; isSilent: boolean }
  | { state: "known"; data: T };

/** A failure never waits longer for its next try. */
const RETRY_MS = 60_000;

/** What a route answers, asked at once and again after each pause. `read` throws at an answer that can't be used. */
export function useServerData<T>(path: string, pauseMs: number, read: (answer: unknown) => T): ServerData<T> {
  const { value, askedAt, fault } = useAnswer(path, {
    everyMs: pauseMs,
    retryMs: Math.min(pauseMs, RETRY_MS),
    holdsMs: 0,
    restsHidden: true,
    ask: async () => read(await apiClient.get(path)),
  });
  if (fault !== null) return { state: "failed", isSilent: statusOf(fault) !== undefined };
  return askedAt === null ? { state: "loading" } : { state: "known", data: value as T };
}
