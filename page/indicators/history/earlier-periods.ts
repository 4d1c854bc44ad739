import type { IndicatorContext, Study } from "../../feeds/maths/study";
import { fetchServerHistory } from "../../feeds/rest/server-history";
import { accountKey } from "../../state/accounts/identity";
import { HISTORY_MAX_COUNT, loadHistoryPaged } from "../../state/prices/bar-history";
import { TIMEFRAME_SECONDS, timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { worldTime } from "../../state/when";
import type { Periods } from "../maths/times";
import { BackgroundValues } from "./background-values";
import { candlesSince, marketKey, marketOf } from "./market-history";

type Prices = Pick<Candle, "open" | "high" | "low" | "close">;

/** The prices from the time before a chart's first bar. Null means that they aren't known. */
interface Earlier {
  /** The prices from the start of the first bar's day, week, month or year (its period) up to the first bar. */
  here: Prices | null;
  /** The prices of the whole period before the first bar's period. */
  last: Prices | null;
}

const UNKNOWN: Earlier = { here: null, last: null };
const NONE: readonly Candle[] = [];
/** The longest time in seconds for which a market is expected to be closed, for example over holidays. */
const LONGEST_REST = 5 * TIMEFRAME_SECONDS.D1;

const known = new BackgroundValues<readonly Candle[]>();
/**
 * The key is the source and the start of the requested candles. The value is the time of the chart's newest bar when
 * these candles were last requested.
 */
const askedUntil = new Map<string, number>();

/**
 * Returns the prices from before the chart's first bar. Used by indicators that need the newest period and the `before`
 * periods preceding it. A month of one-minute bars is too much to load, so this function loads hourly or daily candles.
 * If that isn't possible, asks the chart to load older bars.
 */
export function earlierPeriods(study: Study, { begin, beginOf }: Periods, before: number): Earlier {
  const [first] = study.bars;
  const needed = begin(before);
  if (!first || needed >= first.time) return UNKNOWN;
  const here = beginOf(first.time);
  // The request always begins two periods before the newest period, no matter how many bars the chart has. So no new
  // request is needed when the chart loads older bars.
  const longer = longerCandles(study, beginOf(beginOf(begin() - 1) - 1) - LONGEST_REST);
  if (!longer) return UNKNOWN;
  const older = longer.filter(({ time }) => time < first.time);
  const reached = older[0]?.time ?? Number.POSITIVE_INFINITY;
  // Use the last period that had trades, because the market may have been closed on the day before.
  const last = beginOf(older.findLast(({ time }) => time < here)?.time ?? Number.NEGATIVE_INFINITY);
  const isKnown = reached <= (needed < here ? last : here);
  if (!isKnown) study.reachBackTo(needed);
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

/**
 * Returns hourly or daily candles since `from`, or null while they load. The list is empty if there is no source, or if
 * the chart's own bars are at least as long.
 */
function longerCandles(study: Study, from: number): readonly Candle[] | null {
  const { context, bars } = study;
  const source = context && longerSource(context);
  if (!source || timeframeSeconds(context.timeframe) >= TIMEFRAME_SECONDS[source.timeframe]) return NONE;
  const id = [source.key, from].join();
  // The source's candles were last loaded up to the time in `askedUntil`. If all bars of the chart are later, candles
  // are missing between this time and the first bar, so load the candles again.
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

/**
 * Returns the source of the candles from which the prices of earlier days, weeks and months are calculated. An
 * exchange's daily candles begin at midnight UTC, as these periods do. A MetaTrader account's daily candles begin at
 * midnight by the account's own clock, but not all periods do, so its hourly candles are used instead.
 */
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
