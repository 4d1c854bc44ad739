import { isRecord } from "../../../../src/page-api/is-record";
import { BITGET_REST_BASE } from "../../../feeds/endpoints";
import { numberOf } from "../../../feeds/numbers";
import { bitgetData, bitgetGranularity } from "../../../feeds/rest/bitget-rest";
import { FEED_REST_TIMEOUT_MS, fetchWithTimeout } from "../../../feeds/rest/fetch-with-timeout";
import { barBucket } from "../../../state/prices/timeframes";
import type { Candle } from "../../../state/types";
import { worldTime } from "../../../state/when";

const DAY_MS = 86_400_000;
const PAGE = 1000;
const MAX_PAGES = 12;
/** Bitget's error code for an unknown symbol. `fetchFuturesCandlesPaged` throws it as the error's `cause`. */
export const UNKNOWN_SYMBOL = "40034";

/** Loads the candles of a coin's perpetual on Bitget, oldest first. If this fails, throws the exchange's message. */
export async function fetchFuturesCandlesPaged(
  coin: string,
  timeframe: string,
  days: number,
  signal?: AbortSignal,
): Promise<Candle[]> {
  const granularity = bitgetGranularity(timeframe, "usdt-futures");
  const running = barBucket(timeframe, worldTime());
  if (!granularity || !running) return [];
  const candles = new Map<number, Candle>();
  // The exchange excludes the candle that opens at `endTime`. So use the opening of the candle after the running one.
  let end = running.nextTime * 1000;
  const start = end - days * DAY_MS;
  for (let page = 0; page < MAX_PAGES; page++) {
    const query = new URLSearchParams({
      symbol: `${coin}USDT`,
      productType: "USDT-FUTURES",
      granularity,
      limit: String(PAGE),
      kLineType: "MARKET",
      startTime: String(start),
      endTime: String(end),
    });
    const url = `${BITGET_REST_BASE}/api/v2/mix/market/candles?${query}`;
    const rows = await fetchWithTimeout(url, FEED_REST_TIMEOUT_MS, signal, rowsOf);
    const found = rows.flatMap(candleOf);
    for (const candle of found) candles.set(candle.time, candle);
    const oldest = Math.min(...found.map(({ time }) => time * 1000));
    if (found.length === 0 || oldest <= start) break;
    end = oldest;
  }
  return [...candles.values()].sort((a, b) => a.time - b.time);
}

async function rowsOf(response: Response, json: () => Promise<unknown>): Promise<unknown[]> {
  const answer = await json().catch(() => null);
  const rows = response.ok ? bitgetData(answer) : null;
  if (rows) return rows;
  const { msg, code } = isRecord(answer) ? answer : {};
  throw new Error(String(msg || (response.ok ? code || "bitget" : `HTTP ${response.status}`)), { cause: code });
}

function candleOf(row: unknown): Candle[] {
  if (!Array.isArray(row) || row.length < 6) return [];
  const numbers = row.slice(0, 6).map(numberOf);
  const [ms, open, high, low, close, volume] = numbers as [number, number, number, number, number, number];
  if (!numbers.every(Number.isFinite) || ms <= 0) return [];
  return [{ time: Math.floor(ms / 1000), open, high, low, close, volume }];
}
