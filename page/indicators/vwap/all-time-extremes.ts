import { TIMEFRAME_SECONDS } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { worldTime } from "../../state/when";
import { BackgroundValues } from "../history/background-values";
import { candlesBefore, type Market, marketKey } from "../history/market-history";

/** The times of a market's all-time high and all-time low, in seconds. */
interface AllTimeExtremes {
  high: number;
  low: number;
}

const known = new BackgroundValues<AllTimeExtremes>();

/** Returns the times of the all-time high and low, or null until they have been found. */
export const allTimeExtremes = (market: Market): AllTimeExtremes | null =>
  known.get(marketKey(market), () => findAllTimeExtremes(market));

async function findAllTimeExtremes(market: Market): Promise<AllTimeExtremes> {
  let older = await candlesBefore(market, "W1", worldTime());
  const weeks: Candle[] = [];
  while (older[0]) {
    const { time: first } = older[0];
    weeks.unshift(...older);
    older = (await candlesBefore(market, "W1", first * 1000)).filter(({ time }) => time < first);
  }
  return { high: await timeOf(market, weeks, highestOf), low: await timeOf(market, weeks, lowestOf) };
}

/** Finds the time of a price extreme step by step: first the week, then the day, the hour and the minute. */
async function timeOf(market: Market, weeks: readonly Candle[], extreme: typeof highestOf): Promise<number> {
  let found = extreme(weeks);
  if (!found) throw new Error(`No weekly candles of ${market.symbol}`);
  for (const [timeframe, span] of [
    ["D1", TIMEFRAME_SECONDS.W1],
    ["H1", TIMEFRAME_SECONDS.D1],
    ["M1", TIMEFRAME_SECONDS.H1],
  ] as const) {
    const { time } = found;
    const end = time + span;
    const count = span / TIMEFRAME_SECONDS[timeframe] + 1;
    const closer = await candlesBefore(market, timeframe, end * 1000, count).catch(async () => {
      // If the source no longer has such short candles, continue with the longer candle. But if the source doesn't
      // answer at all, this second request throws, too, and the search is repeated later.
      await candlesBefore(market, "W1", end * 1000, 1);
      return [];
    });
    const inside = extreme(closer.filter((candle) => candle.time >= time && candle.time < end));
    if (!inside) break;
    found = inside;
  }
  return found.time;
}

/** Returns the candle with the highest price, or the earliest of several equal ones. */
const highestOf = (candles: readonly Candle[]): Candle | undefined =>
  candles.reduce((best, candle) => (candle.high > best.high ? candle : best), candles[0] as Candle);

const lowestOf = (candles: readonly Candle[]): Candle | undefined =>
  candles.reduce((best, candle) => (candle.low < best.low ? candle : best), candles[0] as Candle);
