import { TIMEFRAME_SECONDS, timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { BackgroundValues } from "../history/background-values";
import { candlesBefore, type Market, marketKey } from "../history/market-history";

/** Of price times volume, of the volume, and of the squared price times volume. */
export interface VwapSums {
  readonly pv: number;
  readonly v: number;
  readonly ppv: number;
}

export const NO_SUMS: VwapSums = { pv: 0, v: 0, ppv: 0 };

const known = new BackgroundValues<VwapSums>();
/** By anchor, up to which bar they were asked for last. */
const askedUntil = new Map<string, number>();
/** By anchor, the sums last used, and the bars that came behind them. */
const lastUsed = new Map<string, { to: number; sums: VwapSums; next: readonly Candle[] }>();

/** More than the indicators of a full chart let go at once. */
const REMEMBERED_BARS = 2000;
/** Every day brings new ones, for each market that was looked at. */
const MOST_ANCHORS = 50;

/** The sums from the anchor's time up to a chart's first bar; null until they have been loaded. */
export function historySums(market: Market, from: number, bars: readonly Candle[]): VwapSums | null {
  const to = bars[0]?.time ?? from;
  if (from >= to) return NO_SUMS;
  const anchor = `${marketKey(market)}:${market.timeframe}:${from}`;
  const keyOf = (end: number) => `${anchor}:${end}`;
  const askedFor = (end: number) => known.get(keyOf(end), () => loadHistorySums(market, from, end));
  const last = lastUsed.get(anchor);
  if (last?.to === to) return last.sums;
  // A full chart drops its first bar with each new one: those need no load.
  const dropped = last ? last.next.findIndex(({ time }) => time === to) : -1;
  if (last && dropped > 0) known.set(keyOf(to), last.next.slice(0, dropped).reduce(plusBar, last.sums));
  // Bars that come in front are a part of what was asked for: each page of them must not ask for all of it again.
  const asked = askedUntil.get(anchor) ?? to;
  const inFront = asked > to && !known.hasFailed(keyOf(asked)) ? bars.findIndex(({ time }) => time === asked) : -1;
  if (inFront < 0) askedUntil.set(anchor, to);
  const told = askedFor(inFront < 0 ? to : asked);
  const sums = told && bars.slice(0, Math.max(0, inFront)).reduce(minusBar, told);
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
  // Too long for the chart's own bars: longer ones bring the rest, less exactly.
  for (const timeframe of ["H1", "D1"] as const) {
    if (TIMEFRAME_SECONDS[timeframe] <= timeframeSeconds(market.timeframe)) continue;
    const rest = await walkBack(market, timeframe, from, reached, sums);
    if (rest.reached <= from) return rest.sums;
  }
  throw new Error(`The history of ${market.symbol} is too long`);
}

/** Adds what was traded between the two times, and tells how far back it came: to `from` also where history begins. */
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
