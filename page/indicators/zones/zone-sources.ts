import { refusalOf } from "../../../src/page-api/refusal";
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

/** Each keeps one part of the sources up to date, and empties it when it is ended. */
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

/** The recorded minutes, which tell how long a wall has stood; of the same books that the zones are made of. */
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
      const told = books
        .filter(({ length }) => length > 0)
        .map((frames) => new Set(frames.map(({ ts }) => minuteOf(ts))));
      // Where one of the books is missing, every wall would look as if it had just come.
      sources.minutes = mergeFramesPerMinute(books).filter(({ ts }) => told.every((minutes) => minutes.has(ts)));
    },
    failed: (error) => {
      const status = refusalOf(error)?.status;
      if (status === 400) names.shift();
      // The server doesn't record this market, or not for this user.
      if (status === 403 || status === 404 || names.length === 0) poll.end();
      else if (status === 400) poll.askNow();
    },
  });
  return () => {
    poll.end();
    sources.minutes = [];
  };
}

/** The minutes of one recording. Those that are over don't change, so only what came since is asked for. */
function minutesReader(ask: (from: number, to: number, signal: AbortSignal) => Promise<BookFramesAnswer>) {
  let frames: readonly BookFrame[] = [];
  let sourcesByTime: NonNullable<BookFramesAnswer["quellenJeTs"]> = [];
  return async (signal: AbortSignal) => {
    const now = worldTime();
    const since = now - (ZONE_STAND_MAX_MINUTES + 1) * MINUTE_MS;
    const newest = frames.at(-1)?.ts ?? 0;
    // The last two may have been read before all exchanges were in them. A clock that was set back begins anew.
    const from = newest > now ? since : Math.max(since, newest - MINUTE_MS);
    const answer = await ask(from, now, signal);
    const isKept = ({ ts }: { ts: number }) => ts >= since && ts < from;
    // What is kept is read again each minute: an odd frame would spoil all that follow.
    frames = [...frames.filter(isKept), ...answer.frames.filter(isWhole)];
    const sources = (answer.quellenJeTs ?? []).filter((entry) => Array.isArray(entry?.quellen));
    sourcesByTime = [...sourcesByTime.filter(isKept), ...sources];
    return framesWithMostSources(frames, sourcesByTime);
  };
}

const isWhole = (frame: BookFrame | null): boolean =>
  Number.isFinite(frame?.ts) && [frame?.b, frame?.a].every((side) => Array.isArray(side) && side.every(Array.isArray));

/** Those of the last hours from the server, and every new one. The same may come from both. */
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

/** Oldest first, so that what is too old or too many can be taken off the front. */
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
