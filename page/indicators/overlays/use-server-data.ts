import { apiClient, statusOf } from "../../state/server/api-client";
import { useAnswer } from "../../state/use-answer";

/** "loading" lasts only until the first answer. A failure replaces older data, because the data may be outdated. */
export type ServerData<T> =
  | { state: "loading" }
  /** `isSilent`: true if the request failed, false if the answer had no usable data. */
  | { state: "failed"; isSilent: boolean }
  | { state: "known"; data: T };

/** The longest pause before a failed request is repeated. */
const RETRY_MS = 60_000;

/** Requests a path of the server at once and then again after each pause. `read` throws if the answer can't be used. */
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
