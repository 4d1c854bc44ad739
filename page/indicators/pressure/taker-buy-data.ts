import { utcOfBarTime } from "../../chart/bar-time";
import { askByCoin, tradedCoinOf } from "../../feeds/base-coin";
import { entryIn } from "../../feeds/catalogue";
import { BINANCE_REST_BASE } from "../../feeds/endpoints";
import { numberOf } from "../../feeds/numbers";
import { BINANCE_REST_INTERVALS } from "../../feeds/rest/candles";
import { fetchWithTimeout } from "../../feeds/rest/fetch-with-timeout";
import type { BarsAhead } from "../../state/accounts/account-clock";
import { timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { steadyNow } from "../../state/when";

/** What was traded in one candle, and how much of it by buyers who took what was offered. */
export interface TakerVolume {
  volume: number;
  takerBuy: number;
}

/** By the time of the chart's candle. It never changes: what came new is in another one. */
export type TakerMap = Pick<ReadonlyMap<number, TakerVolume>, "get">;

/** What aggressive buyers took more than aggressive sellers. */
export const takerDelta = (volume: number, takerBuy: number): number => 2 * takerBuy - volume;

interface CacheEntry {
  byTime: ReadonlyMap<number, TakerVolume>;
  /** The same by the times of charts that run ahead of UTC, by how far. */
  shifted: Map<BarsAhead, TakerMap>;
  /** So many of the exchange's coins are one of the chart's. */
  coinsPerUnit: number;
  isLoading: boolean;
  /** Then the newest candles are read again. */
  nextLoadAt: number;
  failedUntil: number;
  /** Nothing is missing from the one time to the other. */
  sinceMs: number;
  untilMs: number;
  /** The exchange has said that it doesn't trade the pair. */
  isUntraded: boolean;
}

const REFRESH_MS = 60_000;
const FAILURE_PAUSE_MS = 5 * 60_000;
const TIMEOUT_MS = 10_000;
const PAGE_ROWS = 1000;
const MAX_PAGES = 3;
const NEWEST_ROWS = 50;

/** By pair and interval, for the life of the page. */
const cache = new Map<string, CacheEntry>();

/**
 * What is there by now, or null. A load that is due runs on behind it: nobody waits, and nobody is told. `barsAhead` is by
 * how many seconds the bars' times run ahead of UTC, null where nobody knows it yet.
 */
export function getTakerBuyData(
  symbol: string,
  timeframe: string,
  bars: readonly Candle[],
  barsAhead: BarsAhead | null = 0,
): TakerMap | null {
  const interval = entryIn(BINANCE_REST_INTERVALS, timeframe);
  if (!interval || !bars[0] || barsAhead === null) return null;
  const sinceMs = exchangeTimeOf(bars[0].time, barsAhead, timeframe) * 1000;
  const entry = entryOf(`${tradedCoinOf(symbol)}|${interval}`);
  const now = steadyNow();
  const isDue = now >= entry.nextLoadAt || sinceMs < entry.sinceMs;
  if (isDue && !entry.isLoading && now >= entry.failedUntil) void load(entry, symbol, interval, sinceMs);
  return entry.byTime.size > 0 ? shiftedBy(entry, barsAhead, timeframe) : null;
}

/** Whether there will be none. What is missing else may come yet. */
export function isUntraded(symbol: string, timeframe: string): boolean {
  const interval = entryIn(BINANCE_REST_INTERVALS, timeframe);
  return !interval || entryOf(`${tradedCoinOf(symbol)}|${interval}`).isUntraded;
}

function shiftedBy({ byTime, shifted }: CacheEntry, ahead: BarsAhead, timeframe: string): TakerMap {
  if (ahead === 0) return byTime;
  const held = shifted.get(ahead) ?? { get: (time) => byTime.get(exchangeTimeOf(time, ahead, timeframe)) };
  shifted.set(ahead, held);
  return held;
}

function keep(entry: CacheEntry, byTime: ReadonlyMap<number, TakerVolume>): void {
  entry.byTime = byTime;
  entry.shifted = new Map();
}

/** An account's days and weeks begin some hours beside those of the exchange: the nearest one is meant. */
function exchangeTimeOf(time: number, ahead: BarsAhead, timeframe: string): number {
  const length = timeframeSeconds(timeframe);
  return time - Math.round((time - utcOfBarTime(time, ahead)) / length) * length;
}

function entryOf(key: string): CacheEntry {
  let entry = cache.get(key);
  if (!entry) {
    entry = {
      byTime: new Map(),
      shifted: new Map(),
      coinsPerUnit: 1,
      isLoading: false,
      nextLoadAt: 0,
      failedUntil: 0,
      sinceMs: Number.POSITIVE_INFINITY,
      untilMs: 0,
      isUntraded: false,
    };
    cache.set(key, entry);
  }
  return entry;
}

async function load(entry: CacheEntry, symbol: string, interval: string, sinceMs: number): Promise<void> {
  entry.isLoading = true;
  const loadCoin = (coin: string, coinsPerUnit: number) => {
    const url = `${BINANCE_REST_BASE}/api/v3/klines?symbol=${coin}USDT&interval=${interval}`;
    entry.coinsPerUnit = coinsPerUnit;
    return loadRows(entry, url, sinceMs);
  };
  try {
    await askByCoin(symbol, loadCoin, isUnknownPair);
  } catch (error) {
    entry.isUntraded = isUnknownPair(error);
    entry.failedUntil = steadyNow() + FAILURE_PAUSE_MS;
  }
  entry.isLoading = false;
}

/** The newest first, which are what people look at; then, some pages at a time, those back to the chart's first bar. */
async function loadRows(entry: CacheEntry, url: string, sinceMs: number): Promise<void> {
  if (steadyNow() >= entry.nextLoadAt) {
    const count = entry.byTime.size > 0 ? NEWEST_ROWS : PAGE_ROWS;
    const { firstOpenMs, lastOpenMs } = storeRows(await fetchRows(`${url}&limit=${count}`), entry);
    entry.nextLoadAt = steadyNow() + REFRESH_MS;
    if (lastOpenMs === 0) return;
    // Nobody asked while no chart showed the market, or while the computer slept: what was traded then is read, too.
    if (firstOpenMs > entry.untilMs) entry.sinceMs = firstOpenMs;
    entry.untilMs = lastOpenMs;
  }
  for (let page = 0; page < MAX_PAGES && sinceMs < entry.sinceMs; page++) {
    const rows = await fetchRows(`${url}&endTime=${entry.sinceMs - 1}&limit=${PAGE_ROWS}`);
    // None where the coin's history begins.
    entry.sinceMs = storeRows(rows, entry).firstOpenMs;
  }
}

/** What the exchange answers for a pair that it doesn't trade. */
const isUnknownPair = (error: unknown) => error instanceof Error && error.message === "HTTP 400";

const fetchRows = (url: string): Promise<unknown> =>
  fetchWithTimeout(url, TIMEOUT_MS, undefined, (response, json) => {
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    return json();
  });

const OPEN_MS = 0;
const VOLUME = 5;
const TAKER_BUY = 9;

function storeRows(rows: unknown, entry: CacheEntry): { firstOpenMs: number; lastOpenMs: number } {
  const byTime = new Map(entry.byTime);
  let firstOpenMs = 0;
  let lastOpenMs = 0;
  for (const row of Array.isArray(rows) ? rows : []) {
    if (!Array.isArray(row) || row.length <= TAKER_BUY) continue;
    const [openMs, volume, takerBuy] = [row[OPEN_MS], row[VOLUME], row[TAKER_BUY]].map(numberOf) as Three;
    if (![openMs, volume, takerBuy].every(Number.isFinite)) continue;
    const coins = entry.coinsPerUnit;
    byTime.set(Math.floor(openMs / 1000), { volume: volume / coins, takerBuy: takerBuy / coins });
    firstOpenMs ||= openMs;
    lastOpenMs = openMs;
  }
  keep(entry, byTime);
  return { firstOpenMs, lastOpenMs };
}

type Three = [number, number, number];
