import { finiteOrNull, positiveOrNull } from "../state/numbers";
import type { Candle } from "../state/types";

/**
 * Search only the bars that every chart has loaded. Otherwise, suggested stops would change when the user scrolls back.
 */
export const SEARCHED_BARS = 500;
const FALLBACK_BARS = 30;

/**
 * Returns the newest swing high above the current price, and the newest swing low below it. A swing high is higher than
 * the `n` bars on each side of it, and a swing low is lower. Where none exists, returns the highest or lowest price of
 * the last 30 bars instead.
 */
export function findSwingLevels(bars: readonly Candle[], n = 3): { swingHigh: number | null; swingLow: number | null } {
  let swingHigh: number | null = null;
  let swingLow: number | null = null;
  const price = bars.at(-1)?.close ?? 0;
  const first = Math.max(0, bars.length - SEARCHED_BARS) + n;
  for (let at = bars.length - 1 - n; at >= first && (swingHigh === null || swingLow === null); at--) {
    const { high, low } = bars[at] as Candle;
    if (swingHigh === null && high > price && isPivot(bars, at, n, (bar) => bar.high < high)) swingHigh = high;
    if (swingLow === null && low < price && isPivot(bars, at, n, (bar) => bar.low > low)) swingLow = low;
  }
  const recent = bars.slice(-FALLBACK_BARS);
  return {
    swingHigh: swingHigh ?? finiteOrNull(Math.max(...recent.map((bar) => bar.high))),
    swingLow: swingLow ?? finiteOrNull(Math.min(...recent.map((bar) => bar.low))),
  };
}

function isPivot(bars: readonly Candle[], at: number, n: number, isBeyond: (bar: Candle) => boolean): boolean {
  for (let away = 1; away <= n; away++) {
    if (!isBeyond(bars[at - away] as Candle) || !isBeyond(bars[at + away] as Candle)) return false;
  }
  return true;
}

/**
 * A symbol's long and short positions have a joint break-even price, at which all of them together have no profit and
 * no loss. It is calculated only if the total sizes of both sides differ by at least this share of the larger one. With
 * nearly equal sizes, the price would be far from the market.
 */
export const BE_NET_MIN_SHARE = 0.1;
/**
 * The joint break-even price of all positions is used only if it differs by at most this share from the break-even
 * price of the long positions alone, or of the short positions alone. Otherwise, it is too far away to be useful.
 */
export const BE_MAX_DEVIATION = 0.2;

interface BreakEvenPosition {
  size: number;
  holdSide: string;
  breakEvenPrice?: number | null;
}

/**
 * Returns the price at which all positions of a symbol together have no profit and no loss. Null if there is no such
 * price, or if that price is too far away to be useful.
 */
export function averageBreakEvenPrice(positions: readonly BreakEvenPosition[]): number | null {
  const counted = positions.filter((position) => position.size > 0 && (position.breakEvenPrice ?? 0) > 0);
  const long = sumOf(counted.filter((position) => position.holdSide === "long"));
  const short = sumOf(counted.filter((position) => position.holdSide !== "long"));
  if (long.size === 0 || short.size === 0) return positiveOrNull((long.value + short.value) / (long.size + short.size));

  const net = long.size - short.size;
  if (Math.abs(net) < BE_NET_MIN_SHARE * Math.max(long.size, short.size)) return null;
  const price = positiveOrNull((long.value - short.value) / net);
  if (price === null) return null;
  const deviations = [long, short].map(({ size, value }) => Math.abs(price / (value / size) - 1));
  return Math.min(...deviations) <= BE_MAX_DEVIATION ? price : null;
}

function sumOf(positions: readonly BreakEvenPosition[]): { size: number; value: number } {
  let size = 0;
  let value = 0;
  for (const position of positions) {
    size += position.size;
    value += position.size * (position.breakEvenPrice ?? 0);
  }
  return { size, value };
}
