import { barBucket } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";

export interface AppliedTick {
  /** The newest bar, including the tick's price. This is a new object, so the bar that was passed in isn't changed. */
  bar: Candle;
  /** True if the tick began a new bar. */
  isNew: boolean;
  tickMs: number;
}

/**
 * Adds an exchange's price to the newest bar, or begins the next bar. Returns null if the tick has no valid time or
 * price, or is older than the previous tick or the newest bar. Also returns null if the newest bar doesn't fit the
 * timeframe. `timeframe` is a code such as "M1", or the length of a bar in seconds.
 */
export function applyTickToBar(
  newest: Candle | null | undefined,
  tick: { ts: string; last: number },
  timeframe: string | number,
  previousTickMs = 0,
): AppliedTick | null {
  const { last } = tick;
  const tickMs = Date.parse(tick.ts);
  if (!(tickMs > 0) || tickMs < previousTickMs || !Number.isFinite(last) || last <= 0) return null;
  const time = barStart(timeframe, tickMs);
  if (time === null) return null;
  if (!newest || time > newest.time) {
    if (newest && !startsBar(timeframe, newest.time)) return null;
    return { bar: { time, open: last, high: last, low: last, close: last, volume: 0 }, isNew: true, tickMs };
  }
  if (time < newest.time || !startsBar(timeframe, newest.time)) return null;
  const bar = { ...newest, high: Math.max(newest.high, last), low: Math.min(newest.low, last), close: last };
  return { bar, isNew: false, tickMs };
}

function barStart(timeframe: string | number, ms: number): number | null {
  if (typeof timeframe === "string") return barBucket(timeframe, ms)?.time ?? null;
  return timeframe > 0 && Number.isFinite(timeframe) ? Math.floor(ms / 1000 / timeframe) * timeframe : null;
}

const startsBar = (timeframe: string | number, time: number) =>
  typeof timeframe === "number" || barStart(timeframe, time * 1000) === time;
