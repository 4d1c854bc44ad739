import { TIMEFRAME_SECONDS, timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { BackgroundValues } from "../history/background-values";
import { candlesBefore, type Market, marketKey } from "../history/market-history";

/** The sums for a VWAP: price × volume (`pv`), volume (`v`) and price² × volume (`ppv`). */
export interface VwapSums {
  readonly pv: number;
  readonly v: number;
  readonly ppv: number;
}

export const NO_SUMS: VwapSums = { pv: 0, v: 0, ppv: 0 };

const known = new BackgroundValues<VwapSums>();
/** For each start of a VWAP (its anchor): the time up to which the sums were last requested. */
const askedUntil = new Map<string, number>();
/** For each anchor: the sums returned last, the time `to` up to which they reach, and the bars after that time. */
const lastUsed = new Map<string, { to: number; sums: VwapSums; next: readonly Candle[] }>();

/**
 * The maximum number of bars in `next` (see `lastUsed`). A chart removes about 1000 of its oldest bars at once (see
 * `MAX_SURPLUS` in followed-bars.ts). The removed bars are then added to the sums. Only `next` still contains these
 * bars, so it must hold more than 1000.
 */
const REMEMBERED_BARS = 2000;
/** If there are more anchors, the least recently used one is removed. A daily VWAP adds a new one every day. */
const MOST_ANCHORS = 50;

/** Returns the sums for a VWAP from its start (`from`) to the chart's first bar, or null while they are loading. */
export function historySums(market: Market, from: number, bars: readonly Candle[]): VwapSums | null {
  const to = bars[0]?.time ?? from;
  if (from >= to) return NO_SUMS;
  const anchor = `${marketKey(market)}:${market.timeframe}:${from}`;
  const keyOf = (end: number) => `${anchor}:${end}`;
  const askedFor = (end: number) => known.get(keyOf(end), () => loadHistorySums(market, from, end));
  const last = lastUsed.get(anchor);
  if (last?.to === to) return last.sums;
  // If the oldest bars were dropped since the last call, add these bars to the last sums instead of loading new sums.
  const dropped = last ? last.next.findIndex(({ time }) => time === to) : -1;
  if (last && dropped > 0) known.set(keyOf(to), last.next.slice(0, dropped).reduce(plusBar, last.sums));
  // The sums must end where the chart's bars begin. If the chart has loaded older bars since the sums were requested,
  // the requested sums include these bars, too. So subtract these bars instead of requesting new sums.
  const asked = askedUntil.get(anchor) ?? to;
  const inFront = asked > to && !known.hasFailed(keyOf(asked)) ? bars.findIndex(({ time }) => time === asked) : -1;
  if (inFront < 0) askedUntil.set(anchor, to);
  const answer = askedFor(inFront < 0 ? to : asked);
  const sums = answer && bars.slice(0, Math.max(0, inFront)).reduce(minusBar, answer);
  if (!sums) return null;
  lastUsed.delete(anchor);
  lastUsed.set(anchor, { to, sums, next: bars.slice(0, Math.min(REMEMBERED_BARS, bars.length - 1)) });
  const [oldest] = lastUsed.keys();
  if (lastUsed.size > MOST_ANCHORS && oldest !== undefined) lastUsed.delete(oldest);
  return sums;
}

const MOST_PAGES = 12;
const MOST_A_PAGE = 1000;

async function loadHistorySums(market: Market, from: number, to: number): Promise<VwapSums> {
  const { sums, reached } = await walkBack(market, market.timeframe, from, to, NO_SUMS);
  if (reached <= from) return sums;
  // There are too many candles of the chart's timeframe. For the rest, use longer candles, which are less exact.
  for (const timeframe of ["H1", "D1"] as const) {
    if (TIMEFRAME_SECONDS[timeframe] <= timeframeSeconds(market.timeframe)) continue;
    const rest = await walkBack(market, timeframe, from, reached, sums);
    if (rest.reached <= from) return rest.sums;
  }
  throw new Error(`The history of ${market.symbol} is too long`);
}

/**
 * Adds the candles between the times `from` and `to` to the sums `start`, beginning with the newest candles. Returns
 * the new sums, and `reached`, the time back to which all candles are included. If `reached` is later than `from`,
 * older candles are still missing, because this function sends at most `MOST_PAGES` requests.
 */
async function walkBack(market: Market, timeframe: string, from: number, to: number, start: VwapSums) {
  const length = timeframeSeconds(timeframe);
  let sums = start;
  let reached = to;
  for (let page = 0; page < MOST_PAGES && reached > from; page++) {
    const count = Math.min(MOST_A_PAGE, Math.ceil((reached - from) / length) + 1);
    const candles = await candlesBefore(market, timeframe, reached * 1000, count);
    const [first] = candles;
    if (!first) return { sums, reached: from };
    sums = candles.filter(({ time }) => time + length > from && time < reached).reduce(plusBar, sums);
    reached = first.time;
  }
  return { sums, reached };
}

function plusBar({ pv, v, ppv }: VwapSums, { high, low, close, volume = 0 }: Candle): VwapSums {
  const price = (high + low + close) / 3;
  return { pv: pv + price * volume, v: v + volume, ppv: ppv + price * price * volume };
}

const minusBar = (sums: VwapSums, bar: Candle): VwapSums => plusBar(sums, { ...bar, volume: -(bar.volume ?? 0) });
