import { useEffect, useState } from "react";
import { AccountClockStore } from "../../state/accounts/account-clock";
import { addTickListener } from "../../state/accounts/bridge-pushes";
import { timeframeSeconds } from "../../state/prices/timeframes";
import { worldTime } from "../../state/when";
import { SEARCHED_BARS } from "../chart-levels";
import { CandleGap } from "../live/candle-gap";
import { weekOn } from "../price-chart/future-slots";
import { TradingWeek } from "../price-chart/trading-week";
import type { PanelRefs } from "./panel-refs";

const LOOK_MS = 5000;

interface Inputs {
  connectionId: string | null;
  /** The symbol's name at this account. */
  symbol: string;
  timeframe: string;
  isElsewhere: boolean;
  hasRealCandles: boolean;
}

/**
 * Returns the time after which the chart lacks candles, by the clock of its bars. Null if none of the newest candles
 * are missing, and undefined while this isn't known yet. Only the charts of accounts on other computers can lack
 * candles: all others load the missing ones immediately.
 */
export function useCandleGap(refs: PanelRefs, inputs: Inputs): number | null | undefined {
  const { connectionId, symbol, timeframe, isElsewhere, hasRealCandles } = inputs;
  const [after, setAfter] = useState<number | null>();
  useEffect(() => {
    if (!connectionId || !isElsewhere || !hasRealCandles) return;
    const gap = new CandleGap(timeframe);
    const now = () => worldTime() / 1000;
    const look = () => {
      const bars = refs.barsRef.current;
      // The end of the last bar from the server. The bars after it are built from live prices.
      const uploaded = Math.min(refs.meansSinceRef.current, bars.at(-1)?.time ?? 0) + timeframeSeconds(timeframe);
      const scale = refs.chartRef.current?.timeScale();
      const ahead = AccountClockStore.getState().ahead[connectionId] ?? 0;
      const week = (scale && weekOn(scale)?.week) ?? TradingWeek.ofChart(bars, timeframe, ahead);
      // The levels for stops are searched in the newest bars only, so an earlier gap doesn't matter.
      setAfter(gap.after(Math.max(uploaded, bars.at(-SEARCHED_BARS)?.time ?? 0), now(), week, ahead));
    };
    const stop = addTickListener((tick) => {
      if (tick.connection_id === connectionId && tick.symbol === symbol) gap.hear(now());
    });
    look();
    const timer = setInterval(look, LOOK_MS);
    return () => {
      stop();
      clearInterval(timer);
      setAfter(undefined);
    };
  }, [refs, connectionId, symbol, timeframe, isElsewhere, hasRealCandles]);
  return isElsewhere ? after : null;
}
