import { isRecord } from "../../../../src/page-api/is-record";
import { refusalOf } from "../../../../src/page-api/refusal";
import { numberOf, withNumbers } from "../../../feeds/numbers";
import { soonOrFailed } from "../../../state/server/api-client";
import { cryptoTradeApi, unlessRefused } from "../../../state/server/crypto-routes";
import type { CryptoPosition, CryptoPositionsReply } from "../../../state/server/crypto-types";
import { SharedSources } from "../../../state/shared-sources";
import { clockStampOf, steadyNow } from "../../../state/when";
import { type Exchange, exchangeKey } from "../pair/account-news";
import { pollAccount } from "../pair/poll-account";

export type PositionsFeedState = "loading" | "live" | "stale" | "unavailable";

export interface PositionsFeedStatus {
  state: PositionsFeedState;
  /** When the feed changed to this state, as a `steadyNow` time. */
  since: number;
  /** When the last answer arrived, by the computer's clock, in ms. */
  lastSuccessAt: number | null;
}

interface PositionsNews extends PositionsFeedStatus {
  /** Null if the exchange isn't connected or doesn't offer positions. Undefined before the first answer. */
  reply?: CryptoPositionsReply | null;
}

const POLL_MS = 3000;
/** The pause between two requests while the server reports every change by itself. */
const POLL_BESIDE_STREAM_MS = 20_000;
/** The longest pause while the exchange rejects the requests or can't be reached. */
const SLOWEST_MS = 15_000;
/** If no answer arrives for this much longer than the usual pause, the last answer counts as stale. */
const LATE_MS = 12_000;

const feeds = new SharedSources(exchangeKey, openFeed);

/**
 * Subscribes to the futures positions, the spot assets and the futures account of an exchange. `listener` gets null if
 * the exchange isn't connected or doesn't offer them. After any other failure, the last answer stays, and only the
 * feed's status shows that it is stale.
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

/** Calls `listener` now and after each change of the state. This subscription also keeps the positions up to date. */
export function subscribePositionsFeedStatus(
  listener: (status: PositionsFeedStatus) => void,
  exchange?: Exchange,
): () => void {
  let last: PositionsFeedState | undefined;
  return feeds.subscribe(exchange, ({ state, since, lastSuccessAt }) => {
    if (state === last) return;
    last = state;
    listener({ state, since, lastSuccessAt });
  });
}

/** Returns the last received positions without waiting. Null without a subscription, and before the first answer. */
export const lastCryptoPositions = (exchange: Exchange): CryptoPositionsReply | null =>
  feeds.sourceOf(exchange)?.last() ?? null;

/** Returns when the last received positions were requested, as a `steadyNow` time. Without a subscription, now. */
export const positionsAskedAt = (exchange: Exchange): number => feeds.sourceOf(exchange)?.askedAt() ?? steadyNow();

/** Requests the positions once, without a subscription. */
export const readCryptoPositions = (exchange: Exchange): Promise<CryptoPositionsReply> =>
  soonOrFailed(unlessRefused(cryptoTradeApi.positions(exchange?.trim()))).then(readable);

const SOON_MS = 2000;

/**
 * Returns the current positions if they arrive within 2 s, because a user who closes a position can't wait longer.
 * Otherwise, returns the last known ones, or null.
 */
export function knownCryptoPositions(exchange: Exchange): Promise<CryptoPositionsReply | null> {
  const last = lastCryptoPositions(exchange);
  return soonOrFailed(readCryptoPositions(exchange), SOON_MS).catch(() => last);
}

/** Requests the positions again. Call after anything that may have changed them. Default: all subscribed exchanges. */
export function refreshCryptoPositions(exchange?: Exchange): void {
  const source = exchange === undefined ? feeds.sources() : [feeds.sourceOf(exchange)];
  for (const feed of source) feed?.refresh();
}

/** The number of views that show the current value of the positions, by exchange. */
const watched = new Map<string, number>();

/**
 * Call when a view opens that shows the value of the positions. The positions are then requested more often, because
 * the server's stream doesn't report new prices. Call the returned function when the view is closed.
 */
export function watchPositionValues(exchange: Exchange): () => void {
  const key = exchangeKey(exchange);
  const count = (by: number) => watched.set(key, (watched.get(key) ?? 0) + by);
  if (!watched.get(key)) refreshCryptoPositions(exchange);
  count(1);
  return () => void count(-1);
}

/** Returns true if the exchange isn't connected or doesn't offer the requested data. */
export function isNotOffered(error: unknown): boolean {
  const { status, code } = refusalOf(error) ?? {};
  return status === 409 || code === "trading_not_supported";
}

function openFeed(exchange: Exchange, tell: (news: PositionsNews) => void) {
  let news: PositionsNews = { state: "loading", since: steadyNow(), lastSuccessAt: null };
  let answeredAt = 0;
  let askedAt = 0;
  let pauseMs = POLL_MS;
  const change = (patch: Partial<PositionsNews>) => {
    const next = { ...news, ...patch };
    news = next.state === news.state ? next : { ...next, since: steadyNow() };
    tell(news);
  };
  change({});

  const poll = pollAccount(exchange, ["orders", "positions", "terms"], {
    everyMs: (isStreaming) => {
      pauseMs = isStreaming && !watched.get(exchangeKey(exchange)) ? POLL_BESIDE_STREAM_MS : POLL_MS;
      return pauseMs;
    },
    slowestMs: SLOWEST_MS,
    ask: async () => {
      if (news.state === "live" && steadyNow() - answeredAt > pauseMs + LATE_MS) change({ state: "stale" });
      return { sentAt: steadyNow(), reply: await readCryptoPositions(exchange) };
    },
    take: ({ sentAt, reply }) => {
      askedAt = sentAt;
      answeredAt = steadyNow();
      change({ reply, state: "live", lastSuccessAt: clockStampOf(answeredAt) });
    },
    failed: (error) => {
      if (isNotOffered(error)) change({ reply: null, state: "unavailable" });
      else change({ state: news.reply ? "stale" : "unavailable" });
    },
  });
  return { last: () => news.reply, askedAt: () => askedAt, refresh: poll.askNow, end: poll.end };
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
 * Removes only the invalid positions from the answer, so that the user still sees the others, and marks the list as
 * incomplete. If all positions are invalid, removes the whole list, because an empty list would mean that there are no
 * positions.
 */
function readable(answer: CryptoPositionsReply): CryptoPositionsReply {
  if (!isRecord(answer)) throw new Error("the positions can't be read");
  const { futures, spot, konto, ...rest } = answer as CryptoPositionsReply;
  const told = Array.isArray(futures?.positions) ? futures.positions.filter(isOpen) : undefined;
  const positions = listOf(told, POSITION_NUMBERS)
    ?.filter(({ symbol, holdSide, size }) => {
      const isSide = holdSide === "long" || holdSide === "short";
      return typeof symbol === "string" && isSide && typeof size === "number";
    })
    .map((position) => ({
      ...position,
      // Not every exchange says how many coins can be closed. The user must be able to close the position anyway.
      available: position.available ?? position.size,
      ...(typeof position.cTime === "object" && { cTime: undefined }),
    }));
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

/**
 * Returns false for an entry with the size 0. Some exchanges have such entries for the sides of a pair that have no
 * position. If they counted as positions, it wouldn't be certain which position a stop belongs to.
 */
const isOpen = (entry: unknown): boolean => !isRecord(entry) || numberOf(entry.size) !== 0;

const listOf = <T extends object>(list: T[] | undefined, numbers: readonly (keyof T)[]): T[] | undefined =>
  Array.isArray(list) ? list.filter((entry) => isRecord(entry)).map((entry) => withNumbers(entry, numbers)) : undefined;
