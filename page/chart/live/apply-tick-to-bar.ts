import { barBucket } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";

export interface AppliedTick {
  /** The newest bar as the tick leaves it; a new record. */
  bar: Candle;
  /** The tick began this bar. */
  isNew: boolean;
  tickMs: number;
}

/**
 * Folds an exchange's tick into the newest bar. Null for a tick without a usable time or price, one that is older than
 * the last, and when the newest bar does not fit the timeframe (a code, or the bars' length in seconds).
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
