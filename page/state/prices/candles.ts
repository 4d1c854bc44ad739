import type { Candle } from "../types";
import { FIXED_TIMEFRAME_SECONDS } from "./timeframes";

const HOUR = 3600;
const DAY = 24 * HOUR;

/** A bar as the bridge sends it: [time, open, high, low, close, volume]. */
export function candleFromArray(bar: readonly number[]): Candle {
  const [time, open, high, low, close, volume] = bar as [number, number, number, number, number, number?];
  return volume === undefined ? { time, open, high, low, close } : { time, open, high, low, close, volume };
}

/** Sorts the given list itself and answers it without repeated times; the first bar of a time stays. */
export function sortUniqueBars(bars: Candle[]): Candle[] {
  bars.sort((a, b) => a.time - b.time);
  return bars.filter((bar, at) => at === 0 || bar.time !== (bars[at - 1] as Candle).time);
}

/** A new bar replaces the old one of its time. */
export function mergeBarsByTime(oldBars: Candle[], newBars: Candle[]): Candle[] {
  if (newBars.length === 0) return oldBars;
  return mergeSortedBars(sortUniqueBars([...newBars]), sortUniqueBars([...oldBars]));
}

/** Joins two lists that are sorted and unique each; at the same time the bar of `first` wins. */
export function mergeSortedBars(first: readonly Candle[], second: readonly Candle[]): Candle[] {
  const merged: Candle[] = [];
  let i = 0;
  let j = 0;
  while (i < first.length || j < second.length) {
    const a = first[i];
    const b = second[j];
    if (a && (!b || a.time <= b.time)) {
      merged.push(a);
      i++;
      if (b && a.time === b.time) j++;
    } else {
      merged.push(b as Candle);
      j++;
    }
  }
  return merged;
}

/** The newest bars that hang together: what lies before an implausible gap would draw a false chart. */
export function cutAtLastGap(bars: readonly Candle[], timeframe: string): Candle[] {
  return cutSortedAtLastGap(sortUniqueBars([...bars]), timeframe);
}

export function cutSortedAtLastGap(bars: Candle[], timeframe: string): Candle[] {
  const code = timeframe.toUpperCase();
  for (let at = bars.length - 1; at > 0; at--) {
    if (!isPlausible((bars[at - 1] as Candle).time, (bars[at] as Candle).time, code)) return bars.slice(at);
  }
  return bars;
}

export function isPlausibleGap(prevTime: number, nextTime: number, timeframe: string): boolean {
  return isPlausible(prevTime, nextTime, timeframe.toUpperCase());
}

function isPlausible(prev: number, next: number, code: string): boolean {
  const gap = next - prev;
  if (!(gap > 0)) return false;
  const overClosedDay = () => gap <= 4 * DAY && touchesClosedDay(prev, next);
  if (code === "D1") return (gap >= 23 * HOUR && gap <= 25 * HOUR) || overClosedDay();
  if (code === "W1") return gap >= 6 * DAY && gap <= 8 * DAY;
  if (code === "MN") return gap >= 27 * DAY && gap <= 32 * DAY;
  const frame = (FIXED_TIMEFRAME_SECONDS as Record<string, number>)[code];
  if (frame === undefined || gap === frame) return true;
  if (gap < frame) return false;
  if (gap % frame === 0 && gap <= DAY) return true;
  return overClosedDay() || (gap <= 3 * HOUR && dayOf(prev) !== dayOf(next));
}

const dayOf = (time: number) => Math.floor(time / DAY);

function touchesClosedDay(prev: number, next: number): boolean {
  for (let day = dayOf(prev); day <= dayOf(next); day++) {
    const date = new Date(day * DAY * 1000);
    const weekday = date.getUTCDay();
    if (weekday === 0 || weekday === 6) return true;
    const monthDay = (date.getUTCMonth() + 1) * 100 + date.getUTCDate();
    if (monthDay === 101 || monthDay === 1225) return true;
  }
  return false;
}
