import { accountKey } from "../../state/accounts/identity";
import { barsCacheKey, putCachedBars } from "../../state/prices/bars-cache";
import type { Candle } from "../../state/types";
import type { ChartCandlesOptions } from "./types";

/**
 * The functions that a loader of candles needs from its panel. Don't store the result of `options`, but call `options`
 * for each use, because the refs and callbacks in the result may change with every render.
 */
export interface PanelAccess {
  options(): ChartCandlesOptions;
  /** Returns false if the panel now shows other data, or if a new load has replaced this one. */
  isCurrent(): boolean;
}

/** Draws the bars and stores them as the panel's bars. Returns false if the chart didn't accept them. */
export function showBars(panel: PanelAccess, bars: Candle[], { fit = false, from = 0 } = {}): boolean {
  const options = panel.options();
  if (!panel.isCurrent() || bars.length === 0 || !takes(options, bars, from)) return false;
  const { symbol, timeframe, dataIdentity, view } = options;
  options.barsRef.current = bars;
  options.dataMetaRef.current = { symbol, timeframe, dataIdentity };
  options.setBarsTick((tick) => tick + 1);
  if (fit) view.fitView(bars);
  options.setHasRealCandles(true);
  return true;
}

export function clearBars(options: ChartCandlesOptions): void {
  options.view.clearSeries();
  if (options.barsRef.current.length === 0) return;
  options.barsRef.current = [];
  options.setBarsTick((tick) => tick + 1);
}

const BAR_CACHE_KEEP = 1000;

/** Stores the newest bars in the cache, so that the next chart with this symbol can show them immediately. */
export function rememberBars(connectionId: string, symbol: string, timeframe: string, bars: readonly Candle[]): void {
  putCachedBars(barsCacheKey(accountKey(connectionId), symbol, timeframe), ownBars(bars.slice(-BAR_CACHE_KEEP)));
}

/** Copies the bars. Live prices change the last bar in place, so a chart must not share its bars with the cache. */
export const ownBars = (bars: readonly Candle[]): Candle[] =>
  bars.map(({ time, open, high, low, close, volume = 0 }) => ({ time, open, high, low, close, volume }));

function takes({ view }: ChartCandlesOptions, bars: readonly Candle[], from: number): boolean {
  try {
    return view.setSeriesData(bars, from);
  } catch {
    return false;
  }
}
