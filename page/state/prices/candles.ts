import type { Candle } from "../types";
import { FIXED_TIMEFRAME_SECONDS } from "./timeframes";

const HOUR = 3600;
const DAY = 24 * HOUR;

/** The longest time for which a market is closed: German shares over Christmas, from a Tuesday to the next Monday. */
const LONGEST_PAUSE = 6 * DAY;
/** How long a market is closed for a single holiday. Each country has its own holidays, so any day can be one. */
const HOLIDAY_PAUSE = 2 * DAY;

/** Converts bars from the bridge program: [time, open, high, low, close, volume]. Invalid bars are left out. */
export function candlesFromArrays(rows: readonly (readonly number[])[]): Candle[] {
  const candles: Candle[] = [];
  for (const row of rows) {
    const candle = Array.isArray(row) && candleFromArray(row);
    if (candle && isSoundBar(candle)) candles.push(candle);
  }
  return candles;
}

/** Reads the values by index, because destructuring is slower, and a chart may load thousands of bars. */
function candleFromArray(row: readonly number[]): Candle {
  const bar = row as [number, number, number, number, number, number?];
  const candle: Candle = { time: bar[0], open: bar[1], high: bar[2], low: bar[3], close: bar[4] };
  if (bar[5] !== undefined) candle.volume = bar[5];
  return candle;
}

/** Returns true if the prices are valid. A bar of zeros would flatten a chart, and a missing price would break it. */
export function isSoundBar({ time, open, high, low, close }: Candle): boolean {
  return (
    Number.isFinite(time) &&
    Number.isFinite(open) &&
    Number.isFinite(close) &&
    Number.isFinite(high) &&
    Number.isFinite(low) &&
    low > 0 &&
    low <= open &&
    low <= close &&
    high >= open &&
    high >= close
  );
}

type Timed = Pick<Candle, "time">;

/** Sorts the given list in place. Returns the bars without duplicate times: for each time, the first bar stays. */
export function sortUniqueBars<T extends Timed>(bars: T[]): T[] {
  if (bars.every((bar, at) => at === 0 || bar.time > (bars[at - 1] as T).time)) return bars;
  bars.sort((a, b) => a.time - b.time);
  return bars.filter((bar, at) => at === 0 || bar.time !== (bars[at - 1] as T).time);
}

/** If both lists have a bar for the same time, the new bar is used. */
export function mergeBarsByTime(oldBars: Candle[], newBars: Candle[]): Candle[] {
  if (newBars.length === 0) return oldBars;
  return mergeSortedBars(sortUniqueBars([...newBars]), sortUniqueBars([...oldBars]));
}

/** Merges two lists, each sorted and without duplicates. If both have a bar for a time, that of `first` is used. */
export function mergeSortedBars(first: readonly Candle[], second: readonly Candle[]): Candle[] {
  if (first.length === 0) return [...second];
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

/**
 * Returns only the bars after the last gap that is too long for a pause in trading. A chart would draw the older bars
 * right next to the newer ones.
 */
export function cutAtLastGap<T extends Timed>(bars: readonly T[], timeframe: string): T[] {
  const sorted = sortUniqueBars([...bars]);
  const code = timeframe.toUpperCase();
  for (let at = sorted.length - 1; at > 0; at--) {
    if (!isPlausible((sorted[at - 1] as T).time, (sorted[at] as T).time, code)) return sorted.slice(at);
  }
  return sorted;
}

export function isPlausibleGap(prevTime: number, nextTime: number, timeframe: string): boolean {
  return isPlausible(prevTime, nextTime, timeframe.toUpperCase());
}

function isPlausible(prev: number, next: number, code: string): boolean {
  const gap = next - prev;
  if (!(gap > 0)) return false;
  const overClosedDay = () => gap <= LONGEST_PAUSE && touchesClosedDay(prev, next);
  if (code === "D1") return (gap >= 23 * HOUR && gap <= HOLIDAY_PAUSE + HOUR) || overClosedDay();
  if (code === "W1") return gap >= 6 * DAY && gap <= 8 * DAY;
  if (code === "MN") return gap >= 27 * DAY && gap <= 32 * DAY;
  const frame = (FIXED_TIMEFRAME_SECONDS as Record<string, number>)[code];
  if (frame === undefined || gap === frame) return true;
  if (gap < frame) return false;
  if (gap % frame === 0 && gap <= HOLIDAY_PAUSE) return true;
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
