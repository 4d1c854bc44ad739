import { isRecord } from "../../../../src/page-api/is-record";
import { refusalOf } from "../../../../src/page-api/refusal";
import { withNumbers } from "../../../feeds/numbers";
import { startPoll } from "../../../state/poll";
import { soonOrFailed } from "../../../state/server/api-client";
import { cryptoTradeApi, unlessRefused } from "../../../state/server/crypto-routes";
import type { CryptoPosition, CryptoPositionsReply } from "../../../state/server/crypto-types";
import { SharedSources } from "../../../state/shared-sources";
import { clockStampOf, steadyNow } from "../../../state/when";
import { type Exchange, exchangeKey, followAccount } from "../pair/account-news";

export type PositionsFeedState = "loading" | "live" | "stale" | "unavailable";

export interface PositionsFeedStatus {
  state: PositionsFeedState;
  /** By the computer's clock, in ms. */
  lastSuccessAt: number | null;
}

interface PositionsNews extends PositionsFeedStatus {
  /** Null for an exchange that has no positions to offer, nothing before the first answer. */
  reply?: CryptoPositionsReply | null;
}

const POLL_MS = 3000;
/** While the server tells of every change by itself. */
const POLL_BESIDE_STREAM_MS = 20_000;
/** An exchange that refuses or is away isn't asked so often. */
const SLOWEST_MS = 15_000;
/** What an answer may be late before the last one counts as old. */
const LATE_MS = 12_000;

const feeds = new SharedSources(exchangeKey, openFeed);

/**
 * Futures positions, spot assets and the futures account of an exchange; null when it has none to offer. A failure says
 * nothing: the last reply stays, and the feed's status tells that it is old.
 */
export function subscribeCryptoPositions(
  listener: (reply: CryptoPositionsReply | null) => void,
  exchange?: Exchange,
): () => void {
  let last: CryptoPositionsReply | null | undefined;
  return feeds.subscribe(exchange, ({ reply }) => {
    if (reply === last) return;
    last = reply;
    if (reply !== undefined) listener(reply);
  });
}

/** Calls back at once and with every other state; keeps the feed alive as a reader of the positions does. */
export function subscribePositionsFeedStatus(
  listener: (status: PositionsFeedStatus) => void,
  exchange?: Exchange,
): () => void {
  let last: PositionsFeedState | undefined;
  return feeds.subscribe(exchange, ({ state, lastSuccessAt }) => {
    if (state === last) return;
    last = state;
    listener({ state, lastSuccessAt });
  });
}

/** What was told last, for whoever can't wait for an answer; null where nobody follows it. */
export const lastCryptoPositions = (exchange: Exchange): CryptoPositionsReply | null =>
  feeds.sourceOf(exchange)?.last() ?? null;

/** Asks once, for whoever doesn't follow them. */
export const readCryptoPositions = (exchange: Exchange): Promise<CryptoPositionsReply> =>
  soonOrFailed(unlessRefused(cryptoTradeApi.positions(exchange?.trim()))).then(readable);

const SOON_MS = 2000;

/** For whoever is on his way out: as they are told soon, else as they were told last; null where nobody knows. */
export function knownCryptoPositions(exchange: Exchange): Promise<CryptoPositionsReply | null> {
  const last = lastCryptoPositions(exchange);
  return soonOrFailed(readCryptoPositions(exchange), SOON_MS).catch(() => last);
}

/** After whatever may have changed a position. Without an exchange: all that are followed. */
export function refreshCryptoPositions(exchange?: Exchange): void {
  const source = exchange === undefined ? feeds.sources() : [feeds.sourceOf(exchange)];
  for (const feed of source) feed?.refresh();
}

/** By exchange: how many views show what its positions are worth now. */
const watched = new Map<string, number>();

/** While somebody looks at it: the server's stream doesn't tell of a price that moves alone. Answers how to end it. */
export function watchPositionValues(exchange: Exchange): () => void {
  const key = exchangeKey(exchange);
  const count = (by: number) => watched.set(key, (watched.get(key) ?? 0) + by);
  if (!watched.get(key)) refreshCryptoPositions(exchange);
  count(1);
  return () => void count(-1);
}

/** The exchange doesn't offer what was asked for, and won't in a moment either. */
export function isNotOffered(error: unknown): boolean {
  const { status, code } = refusalOf(error) ?? {};
  return status === 409 || code === "trading_not_supported";
}

function openFeed(exchange: Exchange, tell: (news: PositionsNews) => void) {
  let news: PositionsNews = { state: "loading", lastSuccessAt: null };
  let answeredAt = 0;
  let isStreaming = false;
  const change = (patch: Partial<PositionsNews>) => {
    news = { ...news, ...patch };
    tell(news);
  };
  const pause = () => (isStreaming && !watched.get(exchangeKey(exchange)) ? POLL_BESIDE_STREAM_MS : POLL_MS);
  change({});

  const poll = startPoll({
    everyMs: pause,
    slowestMs: SLOWEST_MS,
    // Without a network the positions go on changing: that they are old must be said, and only a failure says it.
    worksOffline: true,
    ask: () => {
      if (news.state === "live" && steadyNow() - answeredAt > pause() + LATE_MS) change({ state: "stale" });
      return readCryptoPositions(exchange);
    },
    take: (reply) => {
      answeredAt = steadyNow();
      change({ reply, state: "live", lastSuccessAt: clockStampOf(answeredAt) });
    },
    failed: (error) => {
      if (isNotOffered(error)) change({ reply: null, state: "unavailable" });
      else change({ state: news.reply ? "stale" : "unavailable" });
    },
  });
  const leaveAccount = followAccount(exchange, {
    setStreaming: (isOn) => {
      isStreaming = isOn;
      // What happened while nobody told of it.
      poll.askNow();
    },
    changed: poll.askNow,
    commanded: poll.askAnew,
  });
  return {
    last: () => news.reply,
    refresh: poll.askNow,
    end: () => {
      poll.end();
      leaveAccount();
    },
  };
}

const POSITION_NUMBERS = [
  "size",
  "available",
  "openPriceAvg",
  "markPrice",
  "leverage",
  "marginSize",
  "unrealizedPL",
  "achievedProfits",
  "totalFee",
  "deductedFee",
  "liquidationPrice",
  "breakEvenPrice",
  "stopLoss",
  "takeProfit",
] as const satisfies (keyof CryptoPosition)[];

/**
 * One odd entry must not cost the view of all the others, nor pass for none. A list of which nothing can be read stays away:
 * it doesn't say "no positions".
 */
function readable(answer: CryptoPositionsReply): CryptoPositionsReply {
  if (!isRecord(answer)) throw new Error("the positions can't be read");
  const { futures, spot, konto, ...rest } = answer as CryptoPositionsReply;
  const told = futures?.positions;
  const positions = listOf(told, POSITION_NUMBERS)
    ?.filter(({ symbol, holdSide, size }) => {
      const isSide = holdSide === "long" || holdSide === "short";
      return typeof symbol === "string" && isSide && typeof size === "number";
    })
    .map((position) => (typeof position.cTime === "object" ? { ...position, cTime: undefined } : position));
  const isIncomplete = positions?.length !== told?.length;
  const assets = listOf(spot?.assets, ["available", "valueUsdt"])?.filter(({ coin }) => typeof coin === "string");
  return {
    ...rest,
    ...(isRecord(konto) && {
      konto: withNumbers(konto, ["guthabenUsdt", "equityUsdt", "unrealizedPL", "maxOpenUsdt"]),
    }),
    ...(positions &&
      !(isIncomplete && positions.length === 0) && {
        futures: { positions, ...(isIncomplete && { isIncomplete }) },
      }),
    ...(assets && { spot: { assets } }),
  };
}

const listOf = <T extends object>(list: T[] | undefined, numbers: readonly (keyof T)[]): T[] | undefined =>
  Array.isArray(list) ? list.filter((entry) => isRecord(entry)).map((entry) => withNumbers(entry, numbers)) : undefined;
