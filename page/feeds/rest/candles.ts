import { notePublicPrices } from "../../state/accounts/symbols/price-digits";
import { isPositive } from "../../state/numbers";
import { barBucket, type TimeframeCode } from "../../state/prices/timeframes";
import { apiClient } from "../../state/server/api-client";
import type { Candle } from "../../state/types";
import { BINANCE_REST_SYMBOLS, BITGET_REST_SYMBOLS, entryIn, OANDA_REST_INSTRUMENTS, venueIdOf } from "../catalogue";
import { BINANCE_REST_BASE } from "../endpoints";
import type { BitgetMarket } from "../market-types";
import { numberOf } from "../numbers";
import { bitgetCandlesUrl, bitgetData, bitgetSeries } from "./bitget-rest";
import { fetchFeedJson } from "./fetch-with-timeout";
import { serverBars } from "./server-bars";

export type CandleSource = "bitget" | "binance" | "oanda";

export const BINANCE_REST_INTERVALS: Readonly<Record<TimeframeCode, string>> = {
  M1: "1m",
  M5: "5m",
  M15: "15m",
  M30: "30m",
  H1: "1h",
  H4: "4h",
  D1: "1d",
  W1: "1w",
  MN: "1M",
};
const OANDA_GRANULARITIES: Readonly<Record<TimeframeCode, string>> = {
  M1: "M1",
  M5: "M5",
  M15: "M15",
  M30: "M30",
  H1: "H1",
  H4: "H4",
  D1: "D",
  W1: "W",
  MN: "M",
};

const EXCHANGE_MAX_COUNT = 1000;
const SERVER_MAX_COUNT = 5000;
export const BITGET_HISTORY_PAGE_SIZE = 200;
/** For futures, one page covers at most 90 days. That is only 12 weekly candles, so a long history needs many pages. */
export const BITGET_HISTORY_MAX_PAGES = 100;

/** This many prices are enough to find out how many decimals a market's prices have. */
const PRICES_READ = 50;

/**
 * The arguments of a request for the newest candles, or for those up to `endTimeMs`. Bitget leaves out the candle that
 * contains the end time.
 */
type CandleRequest = [symbol: string, timeframe: string, count: number, signal?: AbortSignal, endTimeMs?: number];
type BitgetCandleRequest = [...CandleRequest, market?: BitgetMarket];

/** Returns the candles of the first source that has any, or an empty list if no source has. */
export async function fetchCandles(...request: Parameters<typeof fetchCandlesWithSource>): Promise<Candle[]> {
  return (await fetchCandlesWithSource(...request)).candles;
}

export async function fetchCandlesWithSource(
  symbol: string,
  timeframe: string,
  count = 500,
  signal?: AbortSignal,
  preferBitget = false,
): Promise<{ candles: Candle[]; source: CandleSource | null }> {
  const fetchFrom = { bitget: fetchBitgetCandles, binance: fetchBinanceCandles, oanda: fetchOandaCandles };
  for (const source of candleSourceOrder(symbol, preferBitget)) {
    const candles = await fetchFrom[source](symbol, timeframe, count, signal);
    if (candles.length === 0) continue;
    notePublicPrices(symbol, ...candles.slice(-PRICES_READ).map(({ close }) => close));
    return { candles, source };
  }
  return { candles: [], source: null };
}

export function candleSourceOrder(symbol: string, preferBitget: boolean): CandleSource[] {
  const sources: CandleSource[] = [];
  if (preferBitget && venueIdOf(BITGET_REST_SYMBOLS, symbol)) sources.push("bitget");
  if (venueIdOf(BINANCE_REST_SYMBOLS, symbol)) sources.push("binance");
  if (venueIdOf(OANDA_REST_INSTRUMENTS, symbol)) sources.push("oanda");
  return sources;
}

/** Returns candles that open before `beforeMs`. An empty list means that none are older; null means an error. */
export async function fetchOlderCandles(
  symbol: string,
  timeframe: string,
  source: string,
  beforeMs: number,
  count = 1000,
  signal?: AbortSignal,
  market: BitgetMarket = "spot",
): Promise<Candle[] | null> {
  if (!isPositive(beforeMs)) return null;
  const end = Math.floor(beforeMs) - 1;
  // Bitget leaves out the candle that contains the end time, so use the start of the next candle as the end time.
  const next = (barBucket(timeframe, end)?.nextTime ?? 0) * 1000;
  if (source === "bitget") return askBitgetHistory(symbol, timeframe, count, signal, next, market);
  if (source === "binance") return askBinance(symbol, timeframe, count, signal, end);
  return source === "oanda" ? askOanda(symbol, timeframe, count, signal, end) : null;
}

export const fetchBinanceCandles = async (...request: CandleRequest): Promise<Candle[]> =>
  (await askBinance(...request)) ?? [];

async function askBinance(...request: CandleRequest): Promise<Candle[] | null> {
  const [symbol, timeframe, count, signal, endTimeMs] = request;
  const id = venueIdOf(BINANCE_REST_SYMBOLS, symbol);
  const interval = entryIn(BINANCE_REST_INTERVALS, timeframe);
  if (!id || !interval) return null;
  const end = endOf(endTimeMs);
  const rows = await fetchFeedJson(
    `${BINANCE_REST_BASE}/api/v3/klines?symbol=${id}&interval=${interval}&limit=${exchangeLimit(count)}` +
      (end === undefined ? "" : `&endTime=${end}`),
    signal,
  );
  return Array.isArray(rows) ? candlesOf(rows) : null;
}

export async function fetchBitgetCandles(...request: BitgetCandleRequest): Promise<Candle[]> {
  const [symbol, timeframe, count, signal, endTimeMs, market = "spot"] = request;
  const series = bitgetSeries(symbol, timeframe, market);
  if (!series) return [];
  const query = { ...series, limit: exchangeLimit(count), endTime: endOf(endTimeMs) };
  return parseBitgetCandles(await fetchFeedJson(bitgetCandlesUrl(query), signal));
}

export const parseBitgetCandles = (answer: unknown): Candle[] => candlesOf(bitgetData(answer) ?? []);

/** Loads page after page, back in time, until there are at least `count` candles. */
export const fetchBitgetHistoryCandles = async (...request: BitgetCandleRequest): Promise<Candle[]> =>
  (await askBitgetHistory(...request)) ?? [];

/**
 * Returns null only if no page could be loaded. After an error on a later page, returns the candles loaded so far. An
 * empty page means that there are no older candles.
 */
async function askBitgetHistory(...request: BitgetCandleRequest): Promise<Candle[] | null> {
  const [symbol, timeframe, count, signal, endTimeMs, market = "spot"] = request;
  const series = bitgetSeries(symbol, timeframe, market);
  if (!series) return null;
  let held: Candle[] = [];
  let endTime = endOf(endTimeMs);
  // Begin with requests for recent candles, because each returns five times as many as a request to the archive.
  let history = false;
  for (let page = 0; page < BITGET_HISTORY_MAX_PAGES && held.length < Math.max(count, 1); page++) {
    const limit = history ? BITGET_HISTORY_PAGE_SIZE : exchangeLimit(count - held.length);
    const rows = bitgetData(await fetchFeedJson(bitgetCandlesUrl({ ...series, limit, history, endTime }), signal));
    if (!rows && history) return held.length > 0 ? held : null;
    const oldest = held[0]?.time ?? Number.POSITIVE_INFINITY;
    const older = candlesOf(rows ?? []).filter((bar) => bar.time < oldest);
    if (older[0]) {
      held = [...older, ...held];
      endTime = older[0].time * 1000;
    } else if (history) break;
    else history = true;
  }
  return held;
}

interface ServerCandle extends Omit<Candle, "time"> {
  time: string;
}

const fetchOandaCandles = async (...request: CandleRequest): Promise<Candle[]> => (await askOanda(...request)) ?? [];

async function askOanda(...request: CandleRequest): Promise<Candle[] | null> {
  const [symbol, timeframe, count, signal, endTimeMs] = request;
  const instrument = venueIdOf(OANDA_REST_INSTRUMENTS, symbol);
  const granularity = entryIn(OANDA_GRANULARITIES, timeframe);
  if (!instrument || !granularity) return null;
  const end = endOf(endTimeMs);
  const path =
    `/api/market/candles?instrument=${encodeURIComponent(instrument)}&granularity=${encodeURIComponent(granularity)}` +
    `&count=${Math.min(count, SERVER_MAX_COUNT)}${end === undefined ? "" : `&to=${end}`}`;
  try {
    const answer = await apiClient.get<{ candles?: ServerCandle[]; error?: unknown } | null>(path, signal);
    if (!answer?.candles || answer.error) return null;
    return serverBars(answer.candles.map((bar) => ({ ...bar, time: Math.floor(Date.parse(bar.time) / 1000) })));
  } catch {
    return null;
  }
}

/** Converts rows of [open time in ms, open, high, low, close, volume, ...] to candles. Skips unreadable rows. */
function candlesOf(rows: readonly unknown[]): Candle[] {
  const candles: Candle[] = [];
  for (const row of rows) {
    if (!Array.isArray(row) || row.length < 6) continue;
    const [ms, open, high, low, close, volume] = row.slice(0, 6).map(numberOf) as SixNumbers;
    if (![ms, open, high, low, close].every(Number.isFinite)) continue;
    candles.push({ time: Math.floor(ms / 1000), open, high, low, close, volume: Number.isFinite(volume) ? volume : 0 });
  }
  return candles;
}

type SixNumbers = [number, number, number, number, number, number];

const exchangeLimit = (count: number) => Math.min(EXCHANGE_MAX_COUNT, Math.max(1, Math.floor(count)));
const endOf = (ms: number | undefined) => (ms !== undefined && isPositive(ms) ? Math.floor(ms) : undefined);
