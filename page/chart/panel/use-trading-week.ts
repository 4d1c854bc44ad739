import { useEffect } from "react";
import { fetchServerHistory } from "../../feeds/rest/server-history";
import { AccountClockStore, type BarsAhead } from "../../state/accounts/account-clock";
import { startPoll } from "../../state/poll";
import { fetchHistoryPage } from "../../state/prices/bar-history";
import { AuthStore } from "../../state/server/auth-store";
import { TradingWeek, tellingCount, tellingTimeframes, tellsWeek } from "../price-chart/trading-week";
import type { PanelRefs } from "./panel-refs";

/** Hours of trading change a few times a year. */
const AGAIN_MS = 12 * 3_600_000;
/** An account that has just started has yet to fetch its history. */
const UNKNOWN_AGAIN_MS = 60_000;

interface Market {
  connectionId: string;
  /** The account's own name. */
  symbol: string;
  isElsewhere: boolean;
}

interface Inputs extends Omit<Market, "connectionId"> {
  chartVersion: number;
  timeframe: string;
  /** None for the coins of an exchange, which never rest. */
  connectionId: string | null;
}

/** Leaves out of the chart where an account's market rests: no candle will ever stand there. */
export function useTradingWeek(refs: PanelRefs, inputs: Inputs): void {
  const { chartVersion, timeframe, connectionId, symbol, isElsewhere } = inputs;
  const ahead = AccountClockStore((state) => state.ahead[connectionId ?? ""] ?? "newYorkClose");
  // Another version is another chart.
  useEffect(() => {
    const chart = refs.priceChartRef.current;
    if (!chart || !connectionId || tellingTimeframes(timeframe).length === 0) return;
    let isKnown = false;
    return startPoll({
      everyMs: () => (isKnown ? AGAIN_MS : UNKNOWN_AGAIN_MS),
      worksOffline: true,
      ask: () => tradingWeek({ connectionId, symbol, isElsewhere }, timeframe, ahead),
      take: (week) => {
        isKnown = true;
        chart.setTradingWeek(week);
      },
    }).end;
  }, [refs, chartVersion, connectionId, symbol, isElsewhere, timeframe, ahead]);
}

/** For all charts of a market, and for the one that comes when another timeframe is chosen. */
const weeks = new Map<string, { askedMs: number; week: Promise<TradingWeek | null> }>();

function tradingWeek(market: Market, timeframe: string, ahead: BarsAhead): Promise<TradingWeek | null> {
  const timeframes = tellingTimeframes(timeframe);
  // Another user's account can have the same id.
  const key = JSON.stringify([AuthStore.getState().userId, market, timeframes, ahead]);
  const last = weeks.get(key);
  if (last && Date.now() - last.askedMs < AGAIN_MS) return last.week;
  const week = readWeek(market, timeframes, ahead);
  weeks.set(key, { askedMs: Date.now(), week });
  week.catch(() => weeks.delete(key));
  return week;
}

async function readWeek({ connectionId, symbol, isElsewhere }: Market, timeframes: string[], ahead: BarsAhead) {
  for (const timeframe of timeframes) {
    const count = tellingCount(timeframe);
    const bars = isElsewhere
      ? await fetchServerHistory(symbol, timeframe, count)
      : (await fetchHistoryPage(connectionId, symbol, timeframe, 0, count)).bars;
    if (tellsWeek(bars)) return TradingWeek.of(bars, timeframe, ahead);
  }
  throw new Error("Too few bars");
}
