import { useEffect, useState } from "react";
import { askByCoin } from "../../../feeds/base-coin";
import { startPoll } from "../../../state/poll";
import type { Candle } from "../../../state/types";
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

const LOADING: FuturesCandles = { candles: [], loadedAt: null, failure: null, hasMarket: true, isLoading: true };

/** Kept fresh while they are looked at. A failure keeps what was there. */
export function useFuturesCandles(coin: string, timeframe: string, days: number): FuturesCandles {
  const key = `${coin} ${timeframe} ${days}`;
  const [loaded, setLoaded] = useState({ key, ...LOADING });
  useEffect(() => {
    const ending = new AbortController();
    let pause = REFRESH_MS;
    const poll = startPoll({
      everyMs: () => pause,
      slowestMs: REFRESH_MS,
      ask: () => loadCandles(coin, timeframe, days, ending.signal),
      take: (candles) => {
        pause = REFRESH_MS;
        setLoaded({ key, candles, loadedAt: Date.now(), failure: null, hasMarket: true, isLoading: false });
      },
      failed: (error) => {
        pause = RETRY_MS;
        const { message, cause } = error instanceof Error ? error : {};
        const hasMarket = cause !== UNKNOWN_SYMBOL;
        const now = { failure: hasMarket ? message || "?" : null, hasMarket, isLoading: false };
        setLoaded((last) => ({ ...(last.key === key ? last : { key, ...LOADING }), ...now }));
      },
      restsHidden: true,
    });
    return () => {
      poll.end();
      ending.abort();
    };
  }, [key, coin, timeframe, days]);
  return loaded.key === key ? loaded : LOADING;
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
