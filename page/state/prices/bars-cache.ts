import type { Candle } from "../types";
import { steadyNow } from "../when";

export const BARS_CACHE_MAX = 20;
export const BARS_CACHE_TTL_MS = 60_000;

/**
 * The bars that charts showed last, so that a chart appears at once when the user returns to a symbol. The entry that
 * was used least recently comes first, because the cache deletes its first entries when it is full.
 */
const cache = new Map<string, { bars: Candle[]; timestamp: number }>();

export const barsCacheKey = (account: string, symbol: string, timeframe: string) => `${account}:${symbol}:${timeframe}`;

export function getCachedBars(key: string): Candle[] | null {
  const entry = cache.get(key);
  if (!entry || steadyNow() - entry.timestamp > BARS_CACHE_TTL_MS) return null;
  cache.delete(key);
  cache.set(key, entry);
  return entry.bars;
}

export function putCachedBars(key: string, bars: Candle[]): void {
  if (bars.length === 0) return;
  cache.delete(key);
  cache.set(key, { bars, timestamp: steadyNow() });
  for (const oldest of cache.keys()) {
    if (cache.size <= BARS_CACHE_MAX) break;
    cache.delete(oldest);
  }
}

export function clearBarsCache(): void {
  cache.clear();
}
