import { isPositive } from "../../state/numbers";
import { isSoundBar } from "../../state/prices/candles";
import { barBucket } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { worldTime } from "../../state/when";
import type { BitgetMarket } from "../market-types";
import { numberOf } from "../numbers";
import { bitgetCandlesUrl, bitgetData, bitgetSeries } from "./bitget-rest";
import { FEED_REST_TIMEOUT_MS, fetchWithTimeout } from "./fetch-with-timeout";
import { restMs } from "./rate-limits";

export interface CandleFetchResult {
  status: "ok" | "error" | "aborted";
  /** The oldest candle comes first. The list is empty unless `status` is "ok". */
  candles: Candle[];
  /** True if the archive has no older candles. */
  exhausted: boolean;
  /** How long to wait before the next attempt, if this one has failed. */
  retryAfterMs: number;
}

export const CANDLE_RETRY_MS = 5000;
const MAX_COUNT = 1000;
const MAX_HISTORY_COUNT = 200;
const MAX_AHEAD_MS = 5000;

/**
 * Loads candles that are safe to draw and to trade by: a single invalid candle makes the whole answer an error. Never
 * throws. With `history`, loads candles from the archive that open before `endTimeMs`.
 */
export async function fetchBitgetCandlesStrict(
  symbol: string,
  timeframe: string,
  market: BitgetMarket,
  count: number,
  signal: AbortSignal,
  history = false,
  endTimeMs?: number,
): Promise<CandleFetchResult> {
  const series = bitgetSeries(symbol, timeframe, market);
  const endIsWrong = endTimeMs !== undefined && !isPositive(endTimeMs);
  if (!series || !Number.isFinite(count) || count < 1 || endIsWrong) return failed();
  if (signal.aborted) return aborted();

  const limit = Math.min(Math.floor(count), history ? MAX_HISTORY_COUNT : MAX_COUNT);
  const endTime = endTimeMs === undefined ? undefined : Math.floor(endTimeMs);
  const url = bitgetCandlesUrl({ ...series, limit, endTime, history });
  try {
    const result = await fetchWithTimeout(url, FEED_REST_TIMEOUT_MS, signal, async (response, json) => {
      if (!response.ok) return failed(Math.max(CANDLE_RETRY_MS, restMs(url)));
      const answer = await json();
      const rows = bitgetData(answer);
      if (!rows) return failed(Math.max(CANDLE_RETRY_MS, restMs(url)));
      const now = numberOf((answer as { requestTime?: unknown }).requestTime) || worldTime();
      const candles = soundCandles(rows, timeframe, now, endTime);
      return candles ? succeeded(candles, history) : failed();
    });
    return signal.aborted ? aborted() : result;
  } catch {
    return signal.aborted ? aborted() : failed();
  }
}

const failed = (retryAfterMs = CANDLE_RETRY_MS): CandleFetchResult => ({
  status: "error",
  candles: [],
  exhausted: false,
  retryAfterMs,
});

const aborted = (): CandleFetchResult => ({ ...failed(), status: "aborted" });

const succeeded = (candles: Candle[], history: boolean): CandleFetchResult => ({
  status: "ok",
  candles,
  exhausted: history && candles.length === 0,
  retryAfterMs: 0,
});

/** Returns null if a row is invalid, or if two rows have the same time. `now` is the time on the exchange's clock. */
function soundCandles(
  rows: readonly unknown[],
  timeframe: string,
  now: number,
  before: number | undefined,
): Candle[] | null {
  const latest = Math.min(now + MAX_AHEAD_MS, (before ?? Number.POSITIVE_INFINITY) - 1);
  const candles: Candle[] = [];
  for (const row of rows) {
    const candle = soundCandle(row, timeframe, latest);
    if (!candle) return null;
    candles.push(candle);
  }
  candles.sort((a, b) => a.time - b.time);
  return candles.some((candle, at) => candle.time === candles[at - 1]?.time) ? null : candles;
}

function soundCandle(row: unknown, timeframe: string, latestMs: number): Candle | null {
  if (!Array.isArray(row) || row.length < 6) return null;
  const numbers = row.slice(0, 6).map(numberOf);
  if (!numbers.every(Number.isFinite)) return null;
  const [ms, open, high, low, close, volume] = numbers as [number, number, number, number, number, number];
  if (!Number.isSafeInteger(ms) || ms > latestMs) return null;
  const candle = { time: ms / 1000, open, high, low, close, volume };
  const isWhole = isSoundBar(candle) && volume >= 0 && barBucket(timeframe, ms)?.time === candle.time;
  return isWhole ? candle : null;
}
