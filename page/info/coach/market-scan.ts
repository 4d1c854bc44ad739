import { fetchCandles } from "../../feeds/rest/candles";
import { fetchQuotesBatch } from "../../feeds/rest/quotes";
import { BrokerStore } from "../../state/accounts/broker-store";
import { CRYPTO_DEFAULT_PAIRS } from "../../state/accounts/symbols/crypto-catalogue";
import type { PartialList } from "../../state/partial-list";
import { SYMBOL_CATALOGUE } from "../../state/symbol-catalogue";
import { FavoritesStore } from "../../state/workspace/favorites-store";
import { t } from "../../texts";
import { type CoachBar, coachBars, inTime } from "./chart-context";

export type ScanScope = "all" | "favorites" | "exchange" | "chart";

export interface ScanEntry {
  symbol: string;
  timeframe: typeof TIMEFRAME;
  candles: readonly CoachBar[];
  tick?: { bid: number; ask: number };
}

interface ScanSources {
  chartSymbol: string;
  favorites: readonly string[];
  /** Empty if no exchange is connected. */
  exchangeSymbols: readonly string[];
}

const TIMEFRAME = "M15";
const BARS = 120;
const MAX_SYMBOLS = 15;

const EXCHANGE_SYMBOLS = [
  ...CRYPTO_DEFAULT_PAIRS,
  ...SYMBOL_CATALOGUE.filter(({ category }) => category === "Krypto").map(({ name }) => name),
];

/**
 * Returns at most `MAX_SYMBOLS` symbols to scan, without duplicates. `missing` names the symbols that are left out. If
 * coins are scanned, `missing` also mentions "the exchanges' other coins", because `exchangeSymbols` contains only
 * well-known coins.
 */
export function selectScanSymbols(
  scope: ScanScope,
  { chartSymbol, favorites, exchangeSymbols }: ScanSources,
): PartialList<string> {
  const listed = new Set(exchangeSymbols.map((name) => name.toUpperCase()));
  const candidates = {
    chart: [chartSymbol],
    favorites,
    exchange: [...favorites.filter((name) => listed.has(name.trim().toUpperCase())), ...exchangeSymbols],
    all: [...favorites, ...exchangeSymbols],
  }[scope];
  const chosen = new Map<string, string>();
  for (const name of candidates.map((candidate) => candidate.trim()).filter(Boolean))
    if (!chosen.has(name.toUpperCase())) chosen.set(name.toUpperCase(), name);
  const names = [...chosen.values()];
  const hasMore = (scope === "all" || scope === "exchange") && exchangeSymbols.length > 0;
  return {
    rows: names.slice(0, MAX_SYMBOLS),
    missing: [...names.slice(MAX_SYMBOLS), ...(hasMore ? [t("coach.otherCoins")] : [])],
  };
}

export function scanSymbols(scope: ScanScope, chartSymbol: string): PartialList<string> {
  const { activeBroker, connections } = BrokerStore.getState();
  const hasExchange =
    activeBroker?.platform === "crypto" ||
    connections.some(({ platform, state }) => platform === "crypto" && state === "connected");
  const { symbols: favorites } = FavoritesStore.getState();
  return selectScanSymbols(scope, { chartSymbol, favorites, exchangeSymbols: hasExchange ? EXCHANGE_SYMBOLS : [] });
}

/** Loads the recent candles and the price of each symbol. A symbol without candles is returned in `missing`. */
export async function collectScan({ rows: symbols, missing }: PartialList<string>): Promise<PartialList<ScanEntry>> {
  const [lists, quotes] = await Promise.all([
    Promise.all(symbols.map((symbol) => inTime(fetchCandles(symbol, TIMEFRAME, BARS)))),
    inTime(fetchQuotesBatch(symbols)),
  ]);
  const rows = symbols.flatMap((symbol, at): ScanEntry[] => {
    const candles = coachBars(lists[at] ?? [], BARS);
    if (candles.length === 0) return [];
    const { bid = 0, ask = 0, source } = quotes?.[at] ?? {};
    const isReal = source !== undefined && source !== "sample" && source !== "none" && bid > 0 && Number.isFinite(ask);
    return [{ symbol, timeframe: TIMEFRAME, candles, ...(isReal && { tick: { bid, ask } }) }];
  });
  const found = new Set(rows.map(({ symbol }) => symbol));
  return { rows, missing: [...symbols.filter((symbol) => !found.has(symbol)), ...missing] };
}
