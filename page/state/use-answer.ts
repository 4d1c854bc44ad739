import { useCallback, useEffect, useMemo, useState } from "react";
import { shallow } from "zustand/shallow";
import { type PollSource, startPoll } from "./poll";
import { steadyNow } from "./when";

/** What is known about a requested value. */
export interface Known<T> {
  /** The last received value. Null if no value is known, for example because no answer has arrived yet. */
  value: T | null;
  /** When the request for `value` was sent, as a `steadyNow` time. */
  askedAt: number | null;
  /** The error of the last request, or null if that request succeeded. After an error, `value` is outdated or null. */
  fault: unknown;
}

export const UNKNOWN: Known<never> = { value: null, askedAt: null, fault: null };

export interface Answer<T> extends Known<T> {
  isAsking: boolean;
  /** Sends a new request, and drops the answer of a request that is still running. */
  again(): void;
}

interface Source<T> extends Omit<PollSource<T>, "failed" | "worksOffline"> {
  /** If newer requests fail, `value` becomes null once it is older than this. Default: `value` is kept. */
  holdsMs?: number;
}

/**
 * Requests a value as `source` says. The result belongs to `key`: with a new key, the old value and late answers for
 * the old key are dropped. If one of the `causes` changes, the value is requested again. If `source` is null, nothing
 * is requested and the last value stays.
 */
export function useAnswer<T>(key: string, source: Source<T> | null, ...causes: readonly unknown[]): Answer<T> {
  const [round, setRound] = useState(0);
  const follow = (tell: Tell<Known<T> & { isAsking: boolean }>) => {
    if (!source) return;
    let askedAt = 0;
    return startPoll<T>({
      ...source,
      // Also ask while the computer is offline: only a failed request shows that the value is outdated.
      worksOffline: true,
      ask: (signal) => {
        askedAt = steadyNow();
        tell({ isAsking: true });
        return source.ask(signal);
      },
      take: (value) => {
        tell({ value, askedAt, fault: null, isAsking: false });
        source.take?.(value);
      },
      failed: (fault) => tell({ fault, isAsking: false }),
    }).end;
  };
  const { value, isAsking, ...told } = useReports(key, ASKING, follow, source === null, round, ...causes);
  const again = useCallback(() => setRound((last) => last + 1), []);
  const isOld =
    told.fault !== null && steadyNow() - (told.askedAt ?? 0) >= (source?.holdsMs ?? Number.POSITIVE_INFINITY);
  return { ...told, value: isOld ? null : value, isAsking: isAsking && source !== null, again };
}

const ASKING = { ...UNKNOWN, isAsking: true };

type Tell<T> = (news: Partial<T>) => void;

/**
 * Returns the fields that `follow` has reported for `key`. All other fields have their values from `nothing`. Reports
 * for an earlier key are dropped. `follow` starts the reports, and returns a function that stops them. When one of the
 * `causes` changes, the reports are stopped, and `follow` is called again.
 */
export function useReports<T extends object>(
  key: string | null,
  nothing: T,
  follow: (tell: Tell<T>) => (() => void) | undefined,
  ...causes: readonly unknown[]
): T {
  // Compare these objects instead of the keys: if the key changes and later changes back, the old data must not be
  // shown again.
  const subject = useMemo(() => ({ key }), [key]);
  const [reports, setReports] = useState<{ subject: typeof subject; news: T }>();
  useEffect(() => {
    if (subject.key === null) return;
    let isWanted = true;
    const end = follow((news) => {
      if (!isWanted) return;
      setReports((last) => {
        const before = last?.subject === subject ? last.news : nothing;
        const next = { ...before, ...news };
        return shallow(before, next) ? last : { subject, news: next };
      });
    });
    return () => {
      isWanted = false;
      end?.();
    };
  }, [subject, ...causes]);
  return reports?.subject === subject ? reports.news : nothing;
}
