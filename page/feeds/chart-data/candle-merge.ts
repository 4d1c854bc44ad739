import { mergeSortedBars } from "../../state/prices/candles";
import { barBucket } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";

export const MAX_CHART_BARS = 50_000;

/**
 * Replaces the chart's bars with the exchange's candles. Only the running bar is combined from both: it gets the higher
 * high and the lower low of the two. With `keepLocalClose`, it also keeps the last live price, which is newer than the
 * exchange's answer. Both lists must be sorted by time.
 */
export function mergeRecoveredCandles(
  bars: readonly Candle[],
  fetched: readonly Candle[],
  timeframe: string,
  nowMs: number,
  keepLocalClose: boolean,
): Candle[] {
  const first = fetched[0];
  if (!first) return bars.slice(-MAX_CHART_BARS);
  const running = barBucket(timeframe, nowMs)?.time;
  // Keep the objects of the older bars, so that `firstChangedBar` can compare a long list quickly.
  let at = bars.length;
  while (at > 0 && (bars[at - 1] as Candle).time >= first.time) at--;
  const local = bars.slice(at);
  const renewed = fetched.map((candle) => {
    const own = candle.time === running ? local.findLast((bar) => bar.time === running) : undefined;
    return own ? joined(own, candle, keepLocalClose) : candle;
  });
  return [...bars.slice(0, at), ...mergeSortedBars(renewed, local)].slice(-MAX_CHART_BARS);
}

function joined(own: Candle, fetched: Candle, keepLocalClose: boolean): Candle {
  return {
    time: fetched.time,
    open: fetched.open,
    high: Math.max(own.high, fetched.high),
    low: Math.min(own.low, fetched.low),
    close: keepLocalClose ? own.close : fetched.close,
    volume: Math.max(own.volume ?? 0, fetched.volume ?? 0),
  };
}

/**
 * Returns the index of the first bar in `next` that differs from `before`, or the length of `next` if all are the same.
 * A chart with too many bars drops its oldest ones. This doesn't count as a difference.
 */
export function firstChangedBar(before: readonly Candle[], next: readonly Candle[]): number {
  const start = next[0]?.time;
  let dropped = 0;
  while (dropped < before.length && before[dropped]?.time !== start) dropped++;
  let at = 0;
  while (at < next.length && sameBar(before[at + dropped], next[at] as Candle)) at++;
  return at;
}

function sameBar(a: Candle | undefined, b: Candle): boolean {
  if (a === b) return true;
  return (
    a !== undefined &&
    a.time === b.time &&
    a.open === b.open &&
    a.high === b.high &&
    a.low === b.low &&
    a.close === b.close &&
    (a.volume ?? 0) === (b.volume ?? 0)
  );
}
