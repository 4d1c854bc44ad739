import { useCallback, useEffect, useMemo, useState } from "react";
import { shallow } from "zustand/shallow";
import { type PollSource, startPoll } from "./poll";
import { steadyNow } from "./when";

/** Something that was asked for. */
export interface Known<T> {
  /** The last that was told; null while nothing is known, which never means "none". */
  value: T | null;
  /** When that was asked for, by the steady clock. */
  askedAt: number | null;
  /** Why the last question brought no answer: the value is an older one, or there is none. Null when it brought one. */
  fault: unknown;
}

export const UNKNOWN: Known<never> = { value: null, askedAt: null, fault: null };

export interface Answer<T> extends Known<T> {
  isAsking: boolean;
  /** Asks anew, and drops what is still to come from before. */
  again(): void;
}

interface Source<T> extends Omit<PollSource<T>, "failed" | "worksOffline"> {
  /** How long a value is shown after it was asked for, once newer answers fail. Without it, for as long as they do. */
  holdsMs?: number;
}

/**
 * What `source` answers about `key`. Another key has answers of its own, and a late one belongs to the key that it was
 * asked for. Any other `causes` ask anew; without a source nothing is asked, and what is known stays.
 */
export function useAnswer<T>(key: string, source: Source<T> | null, ...causes: readonly unknown[]): Answer<T> {
  const [round, setRound] = useState(0);
  const follow = (tell: Tell<Known<T> & { isAsking: boolean }>) => {
    if (!source) return;
    let askedAt = 0;
    return startPoll<T>({
      ...source,
      // Only a failure tells that a value has grown old.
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
  const { value, isAsking, ...told } = useTold(key, ASKING, follow, source === null, round, ...causes);
  const again = useCallback(() => setRound((last) => last + 1), []);
  const isOld =
    told.fault !== null && steadyNow() - (told.askedAt ?? 0) >= (source?.holdsMs ?? Number.POSITIVE_INFINITY);
  return { ...told, value: isOld ? null : value, isAsking: isAsking && source !== null, again };
}

const ASKING = { ...UNKNOWN, isAsking: true };

type Tell<T> = (news: Partial<T>) => void;

/**
 * What `follow` tells of `key`, and `nothing` until then: never a word of another key. It answers how to stop, and begins
 * anew with other `causes`.
 */
export function useTold<T extends object>(
  key: string | null,
  nothing: T,
  follow: (tell: Tell<T>) => (() => void) | undefined,
  ...causes: readonly unknown[]
): T {
  // Who comes back to a key begins anew: what was told before may have changed since.
  const of = useMemo(() => ({ key }), [key]);
  const [told, setTold] = useState<{ of: typeof of; news: T }>();
  useEffect(() => {
    if (of.key === null) return;
    let isWanted = true;
    const end = follow((news) => {
      if (!isWanted) return;
      setTold((last) => {
        const before = last?.of === of ? last.news : nothing;
        const next = { ...before, ...news };
        return shallow(before, next) ? last : { of, news: next };
      });
    });
    return () => {
      isWanted = false;
      end?.();
    };
  }, [of, ...causes]);
  return told?.of === of ? told.news : nothing;
}
