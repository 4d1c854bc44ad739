import { useEffect } from "react";
import { fetchServerHistory } from "../../feeds/rest/server-history";
import { AccountClockStore, type BarsAhead } from "../../state/accounts/account-clock";
import { accountKey } from "../../state/accounts/identity";
import { startPoll } from "../../state/poll";
import { fetchHistoryPage } from "../../state/prices/bar-history";
import { TIMEFRAME_SECONDS, timeframeSeconds } from "../../state/prices/timeframes";
import { AuthStore } from "../../state/server/auth-store";
import { steadyNow } from "../../state/when";
import { TELLING_TIMEFRAMES, TradingWeek, tellingCount } from "../price-chart/trading-week";
import type { PanelRefs } from "./panel-refs";

/** How often to read the trading hours again. They change a few times a year. */
const AGAIN_MS = 12 * 3_600_000;
/**
 * How soon to try again after a failure. The trading hours are calculated from past bars, and a MetaTrader terminal
 * that has just started must load these first.
 */
const UNKNOWN_AGAIN_MS = 60_000;

interface Market {
  connectionId: string;
  /** The symbol's name at this account. */
  symbol: string;
  isElsewhere: boolean;
}

interface Inputs extends Omit<Market, "connectionId"> {
  chartVersion: number;
  timeframe: string;
  /** Null for an exchange, because coins are traded all the time. Also null until the chart's candles are loaded. */
  connectionId: string | null;
}

/** Makes the future part of the time axis skip the times when the account's market is closed. */
export function useTradingWeek(refs: PanelRefs, inputs: Inputs): void {
  const { chartVersion, timeframe, connectionId, symbol, isElsewhere } = inputs;
  const ahead = AccountClockStore((state) => state.ahead[connectionId ?? ""] ?? "newYorkClose");
  // When `chartVersion` changes, the panel has a new chart, so set the trading hours again.
  useEffect(() => {
    const chart = refs.priceChartRef.current;
    // Weekly and monthly candles have no gaps, so they don't need the market's trading hours.
    if (!chart || !connectionId || timeframeSeconds(timeframe) >= TIMEFRAME_SECONDS.W1) return;
    return startPoll({
      everyMs: AGAIN_MS,
      retryMs: UNKNOWN_AGAIN_MS,
      slowestMs: 30 * UNKNOWN_AGAIN_MS,
      worksOffline: true,
      ask: () => tradingWeek({ connectionId, symbol, isElsewhere }, ahead),
      take: (week) => chart.setTradingWeek(week),
    }).end;
  }, [refs, chartVersion, connectionId, symbol, isElsewhere, timeframe, ahead]);
}

/**
 * The trading hours that were already requested. All charts of a market share them, also after a change of the
 * timeframe.
 */
const weeks = new Map<string, { askedMs: number; week: Promise<TradingWeek> }>();

function tradingWeek(market: Market, ahead: BarsAhead): Promise<TradingWeek> {
  // An account of another user can have the same id, so the user is part of the key.
  const key = JSON.stringify([AuthStore.getState().userId, accountKey(market.connectionId), market, ahead]);
  const last = weeks.get(key);
  if (last && steadyNow() - last.askedMs < AGAIN_MS) return last.week;
  const week = readWeek(market, ahead);
  weeks.set(key, { askedMs: steadyNow(), week });
  week.catch(() => weeks.delete(key));
  return week;
}

async function readWeek({ connectionId, symbol, isElsewhere }: Market, ahead: BarsAhead): Promise<TradingWeek> {
  for (const timeframe of TELLING_TIMEFRAMES) {
    const count = tellingCount(timeframe);
    const bars = isElsewhere
      ? await fetchServerHistory(symbol, timeframe, count)
      : (await fetchHistoryPage(connectionId, symbol, timeframe, 0, count)).bars;
    const week = TradingWeek.of(bars, timeframe, ahead);
    if (week) return week;
  }
  throw new Error("Too few bars");
}
