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

/** The volume of one candle. `takerBuy` is the part in which the buyer accepted an existing offer. */
export interface TakerVolume {
  volume: number;
  takerBuy: number;
}

/** The volumes by the time of the chart's candle. A map never changes: new data comes in a new map. */
export type TakerMap = Pick<ReadonlyMap<number, TakerVolume>, "get">;

/** Returns the volume of buyers who accepted an existing offer, minus the volume of sellers who did. */
export const takerDelta = (volume: number, takerBuy: number): number => 2 * takerBuy - volume;

interface CacheEntry {
  byTime: ReadonlyMap<number, TakerVolume>;
  /** The same data for charts whose bar times aren't in UTC, by the time zone of the bars (see `BarsAhead`). */
  shifted: Map<BarsAhead, TakerMap>;
  /** How many coins one unit on the chart stands for: 1000 if the chart shows 1000BONK and the exchange trades BONK. */
  coinsPerUnit: number;
  isLoading: boolean;
  /** When to load the newest candles again, in ms by `steadyNow`. */
  nextLoadAt: number;
  failedUntil: number;
  /** No candles are missing between these two times. */
  sinceMs: number;
  untilMs: number;
  /** True if the exchange has answered that it doesn't trade the pair. */
  isUntraded: boolean;
}

const REFRESH_MS = 60_000;
const FAILURE_PAUSE_MS = 5 * 60_000;
const TIMEOUT_MS = 10_000;
const PAGE_ROWS = 1000;
const MAX_PAGES = 3;
const NEWEST_ROWS = 50;

/** The loaded volumes by pair and interval, kept until the page is closed. */
const cache = new Map<string, CacheEntry>();

/**
 * Returns how much of each candle's volume was bought by accepting an offer, as far as this is loaded, or null if
 * nothing is loaded. Loads missing and new candles in the background, so callers must ask again later. `barsAhead` is
 * how far the bars' times are ahead of UTC, or null while that is unknown.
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

/** Returns true if the exchange has no data for this symbol and timeframe. If false, missing data may still come. */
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

/**
 * Converts the time of a chart's bar to the time of the exchange's nearest candle. The two can begin at different
 * hours, because the bars may come from a broker's account whose days begin at another hour.
 */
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

/** Loads the newest candles first, because they are in view. Then loads older pages, up to the chart's first bar. */
async function loadRows(entry: CacheEntry, url: string, sinceMs: number): Promise<void> {
  if (steadyNow() >= entry.nextLoadAt) {
    const count = entry.byTime.size > 0 ? NEWEST_ROWS : PAGE_ROWS;
    const { firstOpenMs, lastOpenMs } = storeRows(await fetchRows(`${url}&limit=${count}`), entry);
    entry.nextLoadAt = steadyNow() + REFRESH_MS;
    if (lastOpenMs === 0) return;
    // If candles are missing between the old and the new ones, for example after the computer slept, load them below.
    if (firstOpenMs > entry.untilMs) entry.sinceMs = firstOpenMs;
    entry.untilMs = lastOpenMs;
  }
  for (let page = 0; page < MAX_PAGES && sinceMs < entry.sinceMs; page++) {
    const rows = await fetchRows(`${url}&endTime=${entry.sinceMs - 1}&limit=${PAGE_ROWS}`);
    // If there are no older candles, `firstOpenMs` is 0, so older candles aren't requested again.
    entry.sinceMs = storeRows(rows, entry).firstOpenMs;
  }
}

/** The exchange answers with status 400 if it doesn't trade the pair. */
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
