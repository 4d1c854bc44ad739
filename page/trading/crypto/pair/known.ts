import { soonOrFailed } from "../../../state/server/api-client";
import type { AccountTopic } from "../../../state/server/exchange-writes";
import { SharedSources } from "../../../state/shared-sources";
import { type Known, UNKNOWN } from "../../../state/use-answer";
import { steadyNow } from "../../../state/when";
import { exchangeKey } from "./account-news";
import { POLL_MS, pollAccount } from "./poll-account";

export interface PairPlace {
  exchange: string;
  market: "spot" | "futures";
  /** The exchange's name of the pair; without it the whole market is meant. */
  symbol?: string;
}

/** One thing that is known of pairs, each of them read once for however many views. */
export interface PairFact<T> {
  /** Tells at once what is known by now; nothing before the first answer. */
  subscribe(place: PairPlace, listener: (known: Known<T>) => void): () => void;
  /** Asks anew, where somebody follows it. */
  refresh(place: PairPlace): void;
  /** What was told last, for whoever can't wait for an answer; null where nobody follows it. */
  last(place: PairPlace): T | null;
}

interface FactOptions<T> {
  about: AccountTopic;
  ask(place: PairPlace): Promise<T>;
  /** Such as the rules of a pair: asked for until they are known, then rarely. */
  isLasting?(place: PairPlace): boolean;
  restsHidden?: boolean;
}

const LASTING_MS = 10 * 60_000;

export function pairFact<T>({ about, ask, isLasting, restsHidden = false }: FactOptions<T>): PairFact<T> {
  const sources = new SharedSources(keyOf, (place: PairPlace, tell: (known: Known<T>) => void) => {
    let known: Known<T> = UNKNOWN;
    let askedAt = 0;
    const change = (patch: Partial<Known<T>>) => {
      known = { ...known, ...patch };
      tell(known);
    };
    const poll = pollAccount(place.exchange, [about], {
      ...(isLasting?.(place) && { everyMs: () => (known.value ? LASTING_MS : POLL_MS) }),
      restsHidden,
      ask: () => {
        askedAt = steadyNow();
        return soonOrFailed(ask(place));
      },
      take: (value) => change({ value, askedAt, fault: null }),
      failed: (fault) => change({ fault }),
    });
    return { ...poll, last: () => known.value };
  });
  return {
    subscribe: (place, listener) => sources.subscribe(place, listener),
    refresh: (place) => sources.sourceOf(place)?.askNow(),
    last: (place) => sources.sourceOf(place)?.last() ?? null,
  };
}

export const keyOf = ({ exchange, market, symbol = "" }: PairPlace): string =>
  `${exchangeKey(exchange)}|${market}|${symbol}`;
