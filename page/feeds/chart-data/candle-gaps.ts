import { barBucket } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";

/** A chart's newest bars are kept whole; what lies further back is left as it was loaded. */
const CHECKED_BARS = 1000;
const MAX_FETCH = 1000;
const MIN_FETCH = 10;
const FIRST_FETCH = 500;

export const hasCandleGap = (bars: readonly Candle[], timeframe: string): boolean =>
  barBeforeGap(bars, timeframe) !== undefined;

/** How many candles a repair run asks for: back to the first hole, else the last few. */
export function recoveryFetchCount(bars: readonly Candle[], timeframe: string, nowMs: number): number {
  const from = barBeforeGap(bars, timeframe) ?? bars.at(-2) ?? bars.at(-1);
  if (!from) return FIRST_FETCH;
  let count = 3;
  for (let time = from.time; count < MAX_FETCH; count++) {
    const next = barBucket(timeframe, time * 1000)?.nextTime;
    if (next === undefined || next * 1000 > nowMs) break;
    time = next;
  }
  return Math.max(MIN_FETCH, count);
}

/**
 * The bars without what lies before a hole that nobody asks back to any more, as after days without a network. On the chart
 * its sides would touch; who looks back loads the older ones anew, and those between. `answered` is the first candle of the
 * exchange's answer.
 */
export function withoutLostPast(bars: Candle[], answered: Candle, timeframe: string): Candle[] {
  const at = bars.findLastIndex(({ time }) => time < answered.time);
  const before = bars[at];
  if (!before || bars.length - 1 - at < CHECKED_BARS) return bars;
  return barBucket(timeframe, before.time * 1000)?.nextTime === answered.time ? bars : bars.slice(at + 1);
}

function barBeforeGap(bars: readonly Candle[], timeframe: string): Candle | undefined {
  for (let at = Math.max(0, bars.length - CHECKED_BARS); at < bars.length - 1; at++) {
    const [bar, next] = [bars[at] as Candle, bars[at + 1] as Candle];
    if (barBucket(timeframe, bar.time * 1000)?.nextTime !== next.time) return bar;
  }
  return undefined;
}
