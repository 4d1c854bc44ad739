import { accountCandles, barsInUtc } from "../../chart/symbol-candles";
import { BrokerSymbolListsStore } from "../../feeds/chart-data/broker-symbol-lists-store";
import { matchBrokerSymbol } from "../../feeds/chart-data/broker-symbols";
import { fetchCandles } from "../../feeds/rest/candles";
import { fetchServerHistory } from "../../feeds/rest/server-history";
import { loadZonesSnapshot, type ZonesSnapshotEntry } from "../../feeds/zones/zones-snapshot";
import { fetchTick } from "../../state/prices/tick-and-margin";
import type { BidAsk } from "../../state/prices/ticks-normalize";
import { timeframeSeconds } from "../../state/prices/timeframes";
import { soonOrFailed } from "../../state/server/api-client";
import type { Candle } from "../../state/types";

/** [time, open, high, low, close, volume]. The time is in seconds. */
export type CoachBar = readonly [number, number, number, number, number, number];

export interface ChartContext {
  /** Begins with the chart's own timeframe. Longer timeframes follow. */
  charts?: readonly { timeframe: string; candles: readonly CoachBar[] }[];
  tick?: Pick<BidAsk, "bid" | "ask">;
  zones?: readonly ZonesSnapshotEntry[];
}

const MAIN_BARS = 200;
const HIGHER_BARS = 120;
const HIGHER_TIMEFRAMES = ["H4", "D1", "W1"];
const MAX_CHARTS = 3;
/** A source must have at least this many candles. Otherwise the next source is tried. */
const MIN_BARS = 30;
/** The time limit for each request. It is short, because the user is waiting for the coach's answer. */
const PATIENCE_MS = 8000;

/** Loads the candles, the price and the zones of a symbol. Leaves out what fails or takes too long. */
export async function chartContext(
  symbol: string,
  timeframe: string,
  connectionId: string | null,
): Promise<ChartContext> {
  const [charts, zones, told] = await Promise.all([
    loadCharts(symbol, timeframe, connectionId),
    inTime(loadZonesSnapshot(symbol)),
    connectionId && inTime(fetchTick(connectionId, nameAt(connectionId, symbol))),
  ]);
  const close = charts[0]?.candles.at(-1)?.[4];
  const tick = told || (close === undefined ? null : { bid: close, ask: close });
  return {
    ...(charts.length > 0 && { charts }),
    ...(tick && { tick }),
    ...(zones && zones.length > 0 && { zones }),
  };
}

/** Returns null if the request fails or takes too long. */
export const inTime = <T>(answer: Promise<T>): Promise<T | null> => soonOrFailed(answer, PATIENCE_MS).catch(() => null);

export const coachBars = (candles: readonly Candle[], most: number): CoachBar[] =>
  candles.slice(-most).map(({ time, open, high, low, close, volume }) => [time, open, high, low, close, volume ?? 0]);

async function loadCharts(symbol: string, timeframe: string, connectionId: string | null) {
  const longer = HIGHER_TIMEFRAMES.filter((code) => timeframeSeconds(code) > timeframeSeconds(timeframe));
  const charts: { timeframe: string; candles: CoachBar[] }[] = [];
  for (const code of [timeframe, ...longer].slice(0, MAX_CHARTS)) {
    const candles = await loadBars(symbol, code, connectionId, code === timeframe ? MAIN_BARS : HIGHER_BARS);
    if (candles.length > 0) charts.push({ timeframe: code, candles });
  }
  return charts;
}

/** Loads candles from the account that trades the symbol, or from the next source that has enough of them. */
async function loadBars(symbol: string, timeframe: string, connectionId: string | null, count: number) {
  const name = connectionId ? nameAt(connectionId, symbol) : symbol;
  const sources = [
    async () => (connectionId ? accountCandles(connectionId, name, timeframe, count) : []),
    () => fetchCandles(symbol, timeframe, count),
    // The server stores the bars of an account on another computer with the account's own names and times.
    async () => barsInUtc(await fetchServerHistory(name, timeframe, count), connectionId, timeframe),
  ];
  for (const load of sources) {
    const bars = await inTime(load());
    if (bars && bars.length >= MIN_BARS) return coachBars(bars, count);
  }
  return [];
}

/** Returns the name that the account's broker uses for the symbol. */
function nameAt(connectionId: string, symbol: string): string {
  const list = BrokerSymbolListsStore.getState().lists.find((entry) => entry.connectionId === connectionId);
  return (list && matchBrokerSymbol(symbol, list)) ?? symbol;
}
