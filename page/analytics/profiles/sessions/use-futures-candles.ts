import { askByCoin } from "../../../feeds/base-coin";
import type { Candle } from "../../../state/types";
import { useAnswer } from "../../../state/use-answer";
import { clockStampOf } from "../../../state/when";
import { fetchFuturesCandlesPaged, UNKNOWN_SYMBOL } from "./futures-candles";

const REFRESH_MS = 60_000;
/** The pause after the first failure. The pause grows with each further failure, up to `REFRESH_MS`. */
const RETRY_MS = 5000;

export interface FuturesCandles {
  candles: readonly Candle[];
  /** The time of the last successful load, in ms by the computer's clock. Null before the first one. */
  loadedAt: number | null;
  /** Why the last load failed. Null if the last load succeeded. */
  failure: string | null;
  /** False if the exchange doesn't trade the coin. This doesn't count as a failure. */
  hasMarket: boolean;
  isLoading: boolean;
}

const NONE: readonly Candle[] = [];

/** Loads candles, and reloads them while the window is visible. After a failure, the last candles stay. */
export function useFuturesCandles(coin: string, timeframe: string, days: number): FuturesCandles {
  const { value, askedAt, fault } = useAnswer(`${coin} ${timeframe} ${days}`, {
    everyMs: REFRESH_MS,
    retryMs: RETRY_MS,
    slowestMs: REFRESH_MS,
    restsHidden: true,
    ask: (signal) => loadCandles(coin, timeframe, days, signal),
  });
  const { message, cause } = fault instanceof Error ? fault : {};
  const hasMarket = cause !== UNKNOWN_SYMBOL;
  return {
    candles: value ?? NONE,
    loadedAt: askedAt && clockStampOf(askedAt),
    failure: fault !== null && hasMarket ? message || "?" : null,
    hasMarket,
    isLoading: value === null && fault === null,
  };
}

/**
 * Loads the candles of a coin. If the exchange lists 1000SHIB only as SHIB, converts prices and volumes to units of
 * 1000 SHIB.
 */
export function loadCandles(coin: string, timeframe: string, days: number, signal?: AbortSignal): Promise<Candle[]> {
  const load = async (name: string, coins: number) => {
    const candles = await fetchFuturesCandlesPaged(name, timeframe, days, signal);
    return coins === 1 ? candles : candles.map((candle) => unitsOf(candle, coins));
  };
  return askByCoin(coin, load, (error) => error instanceof Error && error.cause === UNKNOWN_SYMBOL);
}

const unitsOf = ({ time, open, high, low, close, volume = 0 }: Candle, coins: number): Candle => ({
  time,
  open: open * coins,
  high: high * coins,
  low: low * coins,
  close: close * coins,
  volume: volume / coins,
});
