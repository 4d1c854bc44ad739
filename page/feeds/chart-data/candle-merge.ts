import { mergeSortedBars } from "../../state/prices/candles";
import { barBucket } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";

export const MAX_CHART_BARS = 50_000;

/**
 * The chart's bars with the exchange's candles laid over them. The running bar keeps the extremes that either side saw,
 * and with `keepLocalClose` the last live price, which is newer than the answer. Both lists ascend.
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
  // All but the end of a long list stays as it is, down to the records.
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
 * The index in `next` from which it differs from `before`; its length when nothing changed. Bars that fell off the old
 * end of a full list don't count.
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
