import { useCallback, useEffect, useRef } from "react";
import { BrokerStore } from "../../state/accounts/broker-store";
import { bitgetSymbolOf } from "../catalogue";
import type { BitgetMarket } from "../market-types";
import { fetchBitgetCandlesStrict } from "../rest/bitget-strict-candles";
import { loadBrokerCandles } from "./broker-candles";
import { firstChangedBar } from "./candle-merge";
import { type CandleRecovery, createCandleRecovery } from "./candle-recovery";
import { clearBars, type PanelAccess, showBars } from "./chart-bars";
import { type ChartHistory, followOlderHistory, newChartHistory } from "./chart-history";
import { loadServerCandles } from "./server-candles";
import type { ChartCandlesOptions } from "./types";

/**
 * Loads the panel's candles. Call this hook after the effect that creates the chart. Returns a function that requests
 * the newest candles of a Bitget chart again, for when live prices were missed. The function is the same on every
 * render.
 */
export function useChartCandles(options: ChartCandlesOptions): () => void {
  const latest = useRef(options);
  latest.current = options;
  const load = useRef<CandleLoad | null>(null);

  const { symbol, timeframe, brokerConnId, brokerSymbol, hasBroker, cryptoBound } = options;
  const { bitgetMarketType, cryptoSourceSupported, dataIdentity, marketFallbackBlocked, chartVersion } = options;
  const isElsewhere = BrokerStore(({ connections }) =>
    connections.some(({ id, local }) => id === brokerConnId && !local),
  );
  const inputs = [
    symbol,
    timeframe,
    brokerConnId,
    brokerSymbol,
    hasBroker,
    cryptoBound,
    bitgetMarketType,
    cryptoSourceSupported,
    dataIdentity,
    marketFallbackBlocked,
    isElsewhere,
  ];

  useEffect(() => {
    const started = startLoad(() => latest.current, isElsewhere);
    load.current = started;
    return started.end;
  }, inputs);

  // Subscribe again after the panel has created a new chart, because the new chart has no listeners.
  useEffect(() => {
    const { panel, history } = load.current as CandleLoad;
    return followOlderHistory(panel, history);
  }, [...inputs, chartVersion]);

  return useCallback(() => load.current?.recovery?.request(), []);
}

interface CandleLoad {
  panel: PanelAccess;
  history: ChartHistory;
  recovery: CandleRecovery | null;
  end(): void;
}

function startLoad(options: () => ChartCandlesOptions, isElsewhere: boolean): CandleLoad {
  const begun = options();
  let ended = false;
  const panel: PanelAccess = {
    options,
    isCurrent: () => !ended && options().dataIdentity === begun.dataIdentity,
  };
  const history = newChartHistory();
  begun.userScaledRef.current = false;
  begun.setRecoveryStatus(null);
  begun.setHasRealCandles(false);
  begun.setDataSource(null);
  begun.setLoadingOlder(false);
  const historyStart = Number.NEGATIVE_INFINITY;
  Object.assign(begun.needs, { timeframe: begun.timeframe, historyStart, neverRests: begun.cryptoBound });

  let recovery: CandleRecovery | null = null;
  let endAccount: (() => void) | undefined;
  const { symbol, hasBroker, brokerConnId, cryptoBound, bitgetMarketType, cryptoSourceSupported } = begun;
  // Bitget's candles are available for a few coins only. For all others, every request would fail, and the chart would
  // report an interruption forever.
  const isCharted = cryptoSourceSupported && bitgetSymbolOf(symbol) !== null;
  if (hasBroker && brokerConnId && !isElsewhere) endAccount = loadBrokerCandles(panel, history, brokerConnId);
  else {
    clearBars(begun);
    if (hasBroker && brokerConnId) endAccount = loadServerCandles(panel);
    else if (hasBroker && cryptoBound && isCharted && bitgetMarketType) {
      recovery = recoverBitgetCandles(panel, history, bitgetMarketType);
      recovery.start();
    }
  }
  return {
    panel,
    history,
    recovery,
    end() {
      ended = true;
      recovery?.dispose();
      endAccount?.();
    },
  };
}

function recoverBitgetCandles(panel: PanelAccess, history: ChartHistory, market: BitgetMarket): CandleRecovery {
  const { symbol, timeframe, barsRef, bitgetLastTickMsRef, needs } = panel.options();
  return createCandleRecovery({
    timeframe,
    getBars: () => barsRef.current,
    getLastTickMs: () => bitgetLastTickMsRef.current,
    fetch: (missing, signal) => {
      const count = barsRef.current.length > 0 ? missing : needs.firstCount;
      return fetchBitgetCandlesStrict(symbol, timeframe, market, count, signal);
    },
    apply: (bars, first) => {
      const { userScaledRef, setDataSource } = panel.options();
      const fit = first && !userScaledRef.current;
      const from = first ? 0 : firstChangedBar(barsRef.current, bars);
      if (!showBars(panel, bars, { fit, from })) throw new Error("Chart not ready for recovery");
      setDataSource("bitget");
      history.source ??= { kind: "market", source: "bitget", marketType: market };
    },
    status: (status) => {
      if (panel.isCurrent()) panel.options().setRecoveryStatus(status);
    },
  });
}
