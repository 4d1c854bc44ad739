import { barBucket } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";

/** Only this many of the newest bars are checked for gaps. Older bars stay as they were loaded. */
const CHECKED_BARS = 1000;
const MAX_FETCH = 1000;
const MIN_FETCH = 10;
const FIRST_FETCH = 500;

export const hasCandleGap = (bars: readonly Candle[], timeframe: string): boolean =>
  barBeforeGap(bars, timeframe) !== undefined;

/** Returns how many of the newest candles to request: back to the first gap, or if there is no gap, the last few. */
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
 * Removes the bars before a gap that is too old to be filled, for example after days without a network. Otherwise the
 * chart would show the bars on both sides of the gap next to each other. When the user scrolls back, the removed and
 * the missing bars are loaded. `answered` is the first candle of the exchange's answer.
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
