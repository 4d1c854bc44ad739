import { askByCoin } from "../../../feeds/base-coin";
import type { Candle } from "../../../state/types";
import { useAnswer } from "../../../state/use-answer";
import { clockStampOf } from "../../../state/when";
import { fetchFuturesCandlesPaged, UNKNOWN_SYMBOL } from "./futures-candles";

const REFRESH_MS = 60_000;
/** After a failure, ever longer up to the usual pause. */
const RETRY_MS = 5000;

export interface FuturesCandles {
  candles: readonly Candle[];
  /** ms; of the last success. */
  loadedAt: number | null;
  /** Why the last try failed. */
  failure: string | null;
  /** The exchange doesn't trade the coin: no failure, and nothing to wait for. */
  hasMarket: boolean;
  isLoading: boolean;
}

const NONE: readonly Candle[] = [];

/** Kept fresh while they are looked at. A failure keeps what was there. */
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

/** Of a coin that others trade by the thousand, at its prices there. */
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
