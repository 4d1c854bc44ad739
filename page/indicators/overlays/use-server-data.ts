import { refusalOf } from "../../../src/page-api/refusal";
import { apiClient, statusOf } from "../../state/server/api-client";
import { useAnswer } from "../../state/use-answer";

/** "loading" lasts only until the first answer. A failure replaces older data, because the data may be outdated. */
export type ServerData<T> =
  | { state: "loading" }
  /** `isSilent`: true if the server couldn't answer, false if it has no usable data. */
  | { state: "failed"; isSilent: boolean }
  | { state: "known"; data: T };

/** The longest pause before a failed request is repeated. */
const RETRY_MS = 60_000;
/** The statuses with which the server itself says that it has no data for a request. */
const NO_DATA: readonly unknown[] = [400, 404, 422];

/** Requests a path of the server at once and then again after each pause. `read` throws if the answer can't be used. */
export function useServerData<T>(path: string, pauseMs: number, read: (answer: unknown) => T): ServerData<T> {
  const { value, askedAt, fault } = useAnswer(path, {
    everyMs: pauseMs,
    retryMs: Math.min(pauseMs, RETRY_MS),
    holdsMs: 0,
    restsHidden: true,
    ask: async () => read(await apiClient.get(path)),
  });
  if (fault !== null) {
    const isSilent = statusOf(fault) !== undefined && !NO_DATA.includes(refusalOf(fault)?.status);
    return { state: "failed", isSilent };
  }
  return askedAt === null ? { state: "loading" } : { state: "known", data: value as T };
}
