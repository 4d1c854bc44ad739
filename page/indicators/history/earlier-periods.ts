import type { IndicatorContext, Study } from "../../feeds/maths/study";
import { fetchServerHistory } from "../../feeds/rest/server-history";
import { accountKey } from "../../state/accounts/identity";
import { HISTORY_MAX_COUNT, loadHistoryPaged } from "../../state/prices/bar-history";
import { TIMEFRAME_SECONDS, timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { worldTime } from "../../state/when";
import { type Period, type Periods, periodBegin } from "../maths/times";
import { BackgroundValues } from "./background-values";
import { candlesSince, marketKey, marketOf } from "./market-history";

type Prices = Pick<Candle, "open" | "high" | "low" | "close">;

/** What was traded before a chart's first bar; null where nobody knows. */
interface Earlier {
  /** In the period that the first bar lies in. */
  here: Prices | null;
  /** In the whole period before it. */
  last: Prices | null;
}

const UNKNOWN: Earlier = { here: null, last: null };
const NONE: readonly Candle[] = [];
/** From the last trade of a period to the next one's begin. */
const LONGEST_REST = 5 * TIMEFRAME_SECONDS.D1;

const known = new BackgroundValues<readonly Candle[]>();
/** By source and begin, up to which bar they were asked for last. */
const askedUntil = new Map<string, number>();

/**
 * For values that lean on the newest period, and on so many before it. A month of minutes is too much to load: where the
 * bars don't reach back so far, longer ones tell the rest. Without those it is the chart's own that are needed.
 */
export function earlierPeriods(study: Study, period: Period, { begin }: Periods, before: number): Earlier {
  const [first] = study.bars;
  const needed = begin(before);
  if (!first || needed >= first.time) return UNKNOWN;
  const { barsAhead = 0, timeframe = "" } = study.context ?? {};
  const beginOf = (time: number) => periodBegin(time, period, barsAhead, timeframe);

  const here = beginOf(first.time);
  // Two periods before the newest one: bars that come in front must not ask for others.
  const longer = longerCandles(study, beginOf(beginOf(begin() - 1) - 1) - LONGEST_REST);
  if (!longer) return UNKNOWN;
  const older = longer.filter(({ time }) => time < first.time);
  const reached = older[0]?.time ?? Number.POSITIVE_INFINITY;
  // Nobody may have traded on the day before.
  const last = beginOf(older.findLast(({ time }) => time < here)?.time ?? Number.NEGATIVE_INFINITY);
  const isTold = reached <= (needed < here ? last : here);
  if (!isTold) study.reachBackTo(needed);
  return {
    here: reached <= here ? pricesOf(older.filter(({ time }) => time >= here)) : null,
    last: reached <= last ? pricesOf(older.filter(({ time }) => time >= last && time < here)) : null,
  };
}

function pricesOf(candles: readonly Candle[]): Prices | null {
  const [first, newest] = [candles[0], candles.at(-1)];
  if (!first || !newest) return null;
  const high = Math.max(...candles.map((candle) => candle.high));
  return { open: first.open, high, low: Math.min(...candles.map(({ low }) => low)), close: newest.close };
}

/** Null while they load, none where they can't be had. */
function longerCandles(study: Study, from: number): readonly Candle[] | null {
  const { context, bars } = study;
  const source = context && longerSource(context);
  if (!source || timeframeSeconds(context.timeframe) >= TIMEFRAME_SECONDS[source.timeframe]) return NONE;
  const id = [source.key, from].join();
  // What has come since then must be among the chart's own bars.
  const isJoined = (askedUntil.get(id) ?? 0) >= (bars[0]?.time ?? 0);
  if (!isJoined) askedUntil.set(id, bars.at(-1)?.time ?? 0);
  const key = [id, askedUntil.get(id)].join();
  const load = async () => {
    const candles = await source.since(from);
    if (candles.length === 0) throw new Error(`No ${source.timeframe} candles of ${context.symbol}`);
    return candles;
  };
  return study.ask(() => known.get(key, load) ?? (known.hasFailed(key) ? NONE : null));
}

/** Periods begin at midnight of UTC: that is when the days of an exchange do, while an account's begin by its own clock. */
function longerSource(context: IndicatorContext) {
  const market = marketOf(context);
  if (market) {
    const since = (from: number) => candlesSince(market, "D1", from);
    return { key: marketKey(market), timeframe: "D1", since } as const;
  }
  const { account } = context;
  if (!account) return null;
  const { connectionId, symbol, isElsewhere } = account;
  const since = (from: number) => {
    const count = Math.ceil((worldTime() / 1000 - from) / TIMEFRAME_SECONDS.H1) + 1;
    return isElsewhere
      ? fetchServerHistory(symbol, "H1", count)
      : loadHistoryPaged(connectionId, symbol, "H1", () => {}, undefined, {
          firstPage: Math.min(count, HISTORY_MAX_COUNT),
          maxTotal: count,
        });
  };
  return { key: JSON.stringify([accountKey(connectionId), account]), timeframe: "H1", since } as const;
}
