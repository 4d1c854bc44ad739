import { refusalOf } from "../../../src/page-api/refusal";
import { parseDepthLevels } from "../../feeds/books/depth-records";
import { followAggregateBook } from "../../feeds/books/follow-aggregate-book";
import { subscribeFullBook } from "../../feeds/books/full-book";
import { historySymbolCandidates } from "../../feeds/catalogue";
import {
  LIQUIDATION_ZONE_WINDOW_MS,
  type LiquidationPoint,
  liquidationKey,
  liquidationOn,
  subscribeLiquidations,
} from "../../feeds/liquidations/liquidations";
import { followRecentLiquidations } from "../../feeds/liquidations/recent-liquidations";
import {
  framesWithMostSources,
  mergeFramesPerMinute,
  minuteOf,
  ZONE_STAND_MAX_MINUTES,
} from "../../feeds/zones/zone-age";
import { startPoll } from "../../state/poll";
import { type BookFrame, type BookFramesAnswer, marketHistoryApi } from "../../state/server/market-history-routes";
import { worldTime } from "../../state/when";
import type { ZonesSettings } from "../overlays/zones-store";
import type { ZoneSources } from "./current-zones";

/** Keeps one part of `sources` up to date. Returns a function that ends this and empties the part. */
type Follow = (symbol: string, sources: ZoneSources) => () => void;

const MINUTE_MS = 60_000;
const ZONES_MAX_LIQUIDATIONS = 8000;

export const followSpotBook: Follow = (symbol, sources) => {
  const end = subscribeFullBook(symbol, (book) => {
    sources.spot = book;
  });
  return () => {
    end();
    sources.spot = null;
  };
};

export const followFuturesBook: Follow = (symbol, sources) => {
  const end = followAggregateBook(symbol, (book) => {
    sources.futures = book;
  });
  return () => {
    end();
    sources.futures = null;
  };
};

/**
 * Loads the recorded order books of the last half hour, one per minute. They show how long large orders have existed.
 */
export function followMinutes(symbol: string, sources: ZoneSources, buch: ZonesSettings["buch"]): () => void {
  const names = historySymbolCandidates(symbol);
  const rangeOf = (from: number, to: number) => [names[0] ?? symbol, "1m", from, to] as const;
  const readSpot = minutesReader((from, to, signal) => marketHistoryApi.orderbookBands(...rangeOf(from, to), signal));
  const readFutures = minutesReader((from, to, signal) =>
    marketHistoryApi.orderbookBandsQuelle(...rangeOf(from, to), "alle-futures", signal),
  );
  const poll = startPoll({
    everyMs: MINUTE_MS,
    restsHidden: true,
    ask: (signal) =>
      Promise.all([buch === "futures" ? [] : readSpot(signal), buch === "spot" ? [] : readFutures(signal)]),
    take: (books) => {
      const minutesOfBooks = books
        .filter(({ length }) => length > 0)
        .map((frames) => new Set(frames.map(({ ts }) => minuteOf(ts))));
      // Use only minutes for which all books were recorded. If a book is missing in a minute, its orders would seem to
      // be gone in that minute, and would therefore look newer than they are.
      sources.minutes = mergeFramesPerMinute(books).filter(({ ts }) =>
        minutesOfBooks.every((minutes) => minutes.has(ts)),
      );
    },
    failed: (error) => {
      const status = refusalOf(error)?.status;
      if (status === 400) names.shift();
      // Stop if the server doesn't record this market, or if this user has no access to the recording.
      if (status === 403 || status === 404 || names.length === 0) poll.end();
      else if (status === 400) poll.askNow();
    },
  });
  return () => {
    poll.end();
    sources.minutes = [];
  };
}

/** Returns a function that loads the order book of each recent minute, but requests only minutes that are new. */
function minutesReader(ask: (from: number, to: number, signal: AbortSignal) => Promise<BookFramesAnswer>) {
  let frames: readonly BookFrame[] = [];
  let sourcesByTime: NonNullable<BookFramesAnswer["quellenJeTs"]> = [];
  return async (signal: AbortSignal) => {
    const now = worldTime();
    const since = now - (ZONE_STAND_MAX_MINUTES + 1) * MINUTE_MS;
    const newest = frames.at(-1)?.ts ?? 0;
    // Load the last two minutes again, because the books of some exchanges may have been late. If the computer's clock
    // was set back, load all minutes.
    const from = newest > now ? since : Math.max(since, newest - MINUTE_MS);
    const answer = await ask(from, now, signal);
    const isKept = ({ ts }: { ts: number }) => ts >= since && ts < from;
    // Don't keep an invalid book: the books in `frames` are used again every minute, so an invalid book would cause an
    // error each time.
    frames = [...frames.filter(isKept), ...answer.frames.filter(isWhole).map(withNumberLevels)];
    const sources = (answer.quellenJeTs ?? []).filter((entry) => Array.isArray(entry?.quellen));
    sourcesByTime = [...sourcesByTime.filter(isKept), ...sources];
    return framesWithMostSources(frames, sourcesByTime);
  };
}

/** Converts the levels to numbers, because the server may also send strings. */
const withNumberLevels = ({ b, a, ...frame }: BookFrame): BookFrame => ({
  ...frame,
  b: parseDepthLevels(b),
  a: parseDepthLevels(a),
});

const isWhole = (frame: BookFrame | null): boolean =>
  Number.isFinite(frame?.ts) && [frame?.b, frame?.a].every((side) => Array.isArray(side) && side.every(Array.isArray));

/** Collects recorded liquidations from the server, and live ones. A liquidation from both is stored only once. */
export const followLiquidations: Follow = (symbol, sources) => {
  const ending = new AbortController();
  void subscribeLiquidations((event) => {
    const own = liquidationOn(symbol, event);
    if (own) keepLiquidations(sources, [own]);
  }, ending.signal);
  const endRecorded = followRecentLiquidations(symbol, (points) => {
    const known = [...sources.liquidations.values(), ...points];
    sources.liquidations = new Map();
    keepLiquidations(
      sources,
      known.sort((first, second) => first.ts - second.ts),
    );
  });
  return () => {
    endRecorded();
    ending.abort();
    sources.liquidations = new Map();
  };
};

/** Adds liquidations, and removes the oldest if they are too old or too many. `points` must start with the oldest. */
export function keepLiquidations(
  { liquidations }: Pick<ZoneSources, "liquidations">,
  points: readonly LiquidationPoint[],
): void {
  for (const point of points) liquidations.set(liquidationKey(point), point);
  const since = worldTime() - LIQUIDATION_ZONE_WINDOW_MS;
  for (const [key, { ts }] of liquidations) {
    if (ts >= since && liquidations.size <= ZONES_MAX_LIQUIDATIONS) break;
    liquidations.delete(key);
  }
}
