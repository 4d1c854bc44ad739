import { soonOrFailed } from "../../../state/server/api-client";
import type { AccountTopic } from "../../../state/server/exchange-writes";
import { SharedSources } from "../../../state/shared-sources";
import { type Known, UNKNOWN } from "../../../state/use-answer";
import { steadyNow } from "../../../state/when";
import { exchangeKey } from "./account-news";
import { pollAccount, usualPause } from "./poll-account";

export interface PairPlace {
  exchange: string;
  market: "spot" | "futures";
  /** The exchange's name for the pair. Default: all pairs of the market. */
  symbol?: string;
}

/** One kind of data about pairs, such as their open orders. All views of a pair share one request. */
export interface PairFact<T> {
  /** Calls `listener` after each answer and each failure, and at once if something is already known. */
  subscribe(place: PairPlace, listener: (known: Known<T>) => void): () => void;
  /** Requests the data again. Does nothing without a subscription. */
  refresh(place: PairPlace): void;
  /** Returns the last received data without waiting. Null without a subscription, and before the first answer. */
  last(place: PairPlace): T | null;
}

interface FactOptions<T> {
  about: AccountTopic;
  ask(place: PairPlace): Promise<T>;
  /** Returns true for data that rarely changes, such as a pair's rules. Such data is rarely requested again. */
  isLasting?(value: T): boolean;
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
    // After a failure, the last data may be wrong, so don't wait long before the next request.
    const isSettled = () => known.value !== null && known.fault === null && isLasting?.(known.value) === true;
    const poll = pollAccount(place.exchange, [about], {
      everyMs: (isStreaming) => (isSettled() ? LASTING_MS : usualPause(isStreaming)),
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
