import { finiteOrNull, positiveOrNull } from "../state/numbers";
import type { Candle } from "../state/types";

/** Every chart has so many: a stop must not lie elsewhere for who has scrolled back. */
const SEARCHED_BARS = 500;
const FALLBACK_BARS = 30;

/**
 * The newest turning points that the price hasn't left behind: a high above it that tops the `n` bars on each side, and such
 * a low below it.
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

/** A hedge whose sides nearly cancel out has no sensible common break-even. */
export const BE_NET_MIN_SHARE = 0.1;
/** How far the common break-even may lie from the nearer side's own. */
export const BE_MAX_DEVIATION = 0.2;

interface BreakEvenPosition {
  size: number;
  holdSide: string;
  breakEvenPrice?: number | null;
}

/** Where all positions of a symbol together are at break-even. */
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
