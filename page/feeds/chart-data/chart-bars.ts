import { accountKey } from "../../state/accounts/identity";
import { barsCacheKey, putCachedBars } from "../../state/prices/bars-cache";
import type { Candle } from "../../state/types";
import type { ChartCandlesOptions } from "./types";

/**
 * What a load may do while it is the panel's current one. The options are read anew at each call: refs and callbacks
 * are those of the last render.
 */
export interface PanelAccess {
  options(): ChartCandlesOptions;
  /** False once the panel shows other data or the load was replaced. */
  isCurrent(): boolean;
}

/** Puts the bars on the chart and into the panel's list. False when the chart did not take them. */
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

/** Keeps the newest bars for a chart that soon comes back to this symbol. */
export function rememberBars(connectionId: string, symbol: string, timeframe: string, bars: readonly Candle[]): void {
  putCachedBars(barsCacheKey(accountKey(connectionId), symbol, timeframe), ownBars(bars.slice(-BAR_CACHE_KEEP)));
}

/** Live prices change the last record in place, so a chart's records are never shared with the cache. */
export const ownBars = (bars: readonly Candle[]): Candle[] =>
  bars.map(({ time, open, high, low, close, volume = 0 }) => ({ time, open, high, low, close, volume }));

function takes({ view }: ChartCandlesOptions, bars: readonly Candle[], from: number): boolean {
  try {
    return view.setSeriesData(bars, from);
  } catch {
    return false;
  }
}
