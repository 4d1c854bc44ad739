import { useCallback, useEffect, useMemo, useState } from "react";
import type { ChartDataSource, RecoveryStatus } from "../../feeds/chart-data/types";
import { useChartCandles } from "../../feeds/chart-data/use-chart-candles";
import { ChartDesignStore } from "../../indicators/chart-design-store";
import { TradeSourceStore } from "../../state/trade-route/trade-source-store";
import { useEvent } from "../../state/window-events";
import { ChartToolsStore } from "../../state/workspace/chart-tools-store";
import { useLinkedSymbol, useLinkedTimeframe } from "../../state/workspace/panel-links";
import { useChartKind, useFutureBars, useHaOverlay } from "../chart-prefs-store";
import type { ChartOverlayProps, ChartPanelModel } from "../contract";
import { DrawingsStore } from "../drawings/drawings-store";
import { quietly } from "../kit";
import { type PanelRefs, usePanelRefs } from "./panel-refs";
import { useChartStyle } from "./use-chart-style";
import { useCrosshairMode } from "./use-crosshair-mode";
import { useDrawnIndicators } from "./use-drawn-indicators";
import { useLivePrices } from "./use-live-prices";
import { usePanelSource } from "./use-panel-source";
import { usePriceChart } from "./use-price-chart";
import { usePriceDigits } from "./use-price-digits";
import { useSwingLevels } from "./use-swing-levels";

export interface ChartPanelOptions {
  panelId: string;
  /** Used while the link group names none. */
  symbol: string;
  timeframe: string;
  setTitle?: ((title: string) => void) | undefined;
}

/** Owns a panel's chart: its data, series, look and live prices, and the life of them all. The view is drawn around it. */
export function useChartPanel({ panelId, setTitle, ...fallback }: ChartPanelOptions): ChartPanelModel {
  const { symbol, setSymbol, group } = useLinkedSymbol(panelId, fallback.symbol);
  const { timeframe, setTimeframe } = useLinkedTimeframe(panelId, fallback.timeframe);
  const chartKind = useChartKind(panelId);
  const haOverlay = useHaOverlay(panelId);
  const data = usePanelSource(panelId, symbol);
  const { source, market, hasBroker, brokerConnId, cryptoBound, cryptoSupported, crypto, dataIdentity } = data;
  const style = useChartStyle(panelId);
  const futureBars = useFutureBars(panelId);
  const [rightMargin, setRightMargin] = useState(true);
  const [autoScroll, setAutoScroll] = useState(false);
  const marginBars = ChartToolsStore((state) => (rightMargin ? state.randRechts : 0));

  const refs = usePanelRefs();
  const [barsTick, setBarsTick] = useState(0);
  const barsChanged = useCallback(() => setBarsTick((tick) => tick + 1), []);
  const [hasRealCandles, setHasRealCandles] = useState(false);
  const [dataSource, setDataSource] = useState<ChartDataSource | null>(null);
  const [loadingOlder, setLoadingOlder] = useState(false);
  const [recoveryStatus, setRecoveryStatus] = useState<RecoveryStatus | null>(null);
  const digits = usePriceDigits(refs, symbol, barsTick);

  // The chart first: what follows writes into it.
  const chartVersion = usePriceChart(
    refs,
    {
      symbol,
      timeframe,
      dataIdentity,
      brokerConnId,
      hasBroker,
      kind: chartKind,
      overlay: chartKind === "heikin-ashi" ? haOverlay.mode : "off",
      calendar: cryptoBound && cryptoSupported,
      style,
      digits,
      marginBars,
      futureBars,
    },
    barsChanged,
  );
  const requestRecovery = useChartCandles({
    symbol,
    timeframe,
    brokerConnId,
    brokerSymbol: source.viewSymbol,
    hasBroker,
    brokerBinding: source.brokerBinding,
    cryptoBound,
    bitgetMarketType: market.marketType,
    cryptoSourceSupported: cryptoSupported,
    dataIdentity,
    marketFallbackBlocked: source.marketFallbackBlocked,
    chartVersion,
    ...refs,
    setHasRealCandles,
    setBarsTick,
    setDataSource,
    setLoadingOlder,
    setHistoryStart: ignore,
    setRecoveryStatus,
  });
  const live = { ...data, panelId, symbol, timeframe, chartVersion, hasRealCandles, marginBars, autoScroll };
  const streamStatus = useLivePrices(refs, { ...live, requestRecovery, barsChanged });

  const quelle = dataSource === "bitget" ? dataSource : null;
  const marktTyp = quelle && market.marketType;
  const context = useMemo(() => ({ symbol, timeframe, quelle, marktTyp }), [symbol, timeframe, quelle, marktTyp]);
  useDrawnIndicators(refs, panelId, context, chartVersion, barsTick);
  useCrosshairMode(refs, chartVersion);
  useSwingLevels(refs, symbol);
  usePanelLife(refs, panelId);
  useEffect(() => void quietly(() => setTitle?.(`Chart — ${symbol}`)), [setTitle, symbol]);

  const { brokerBinding } = source;
  const { marketType } = market;
  const overlay = useMemo<ChartOverlayProps>(() => {
    const { containerRef, chartRef, seriesRef, whitespaceSeriesRef, barsRef, rendererRef } = refs;
    const handles = { containerRef, chartRef, seriesRef, whitespaceSeriesRef, barsRef, rendererRef };
    const view = { panelId, symbol, timeframe, chartKind, digits, chartVersion, barsTick };
    return { ...handles, ...view, dataSource, brokerBinding, marketType, crypto };
  }, [
    refs,
    panelId,
    symbol,
    timeframe,
    chartKind,
    digits,
    chartVersion,
    barsTick,
    dataSource,
    brokerBinding,
    marketType,
    crypto,
  ]);
  return {
    overlay,
    group,
    setSymbol,
    setTimeframe,
    haOverlay,
    source,
    market,
    hasBroker,
    lacksSource: data.lacksSource,
    cryptoBound,
    cryptoConnection: data.cryptoConnection,
    design: style.design,
    hasRealCandles,
    loadingOlder,
    streamStatus,
    recoveryHint: useRecoveryHint(recoveryStatus),
    rightMargin,
    setRightMargin,
    autoScroll,
    setAutoScroll,
    refitPriceAxis: useCallback(() => refitPriceAxis(refs), [refs]),
  };
}

const ignore = () => {};

/** The panel is known to the stores that keep something for open panels, and notes when it is used. */
function usePanelLife({ containerRef, lastInputMsRef }: PanelRefs, panelId: string): void {
  useEvent("brantel:clear-drawings", () => DrawingsStore.getState().clearForPanel(panelId));

  useEffect(() => {
    ChartDesignStore.getState().registerPanel(panelId);
    return () => {
      ChartDesignStore.getState().unregisterPanel(panelId);
      TradeSourceStore.getState().clearPanel(panelId);
    };
  }, [panelId]);

  useEffect(() => {
    const element = containerRef.current;
    const onInput = () => {
      lastInputMsRef.current = Date.now();
      TradeSourceStore.getState().markActiveTradePanel(panelId);
    };
    element?.addEventListener("pointerdown", onInput, { passive: true });
    element?.addEventListener("wheel", onInput, { passive: true });
    return () => {
      element?.removeEventListener("pointerdown", onInput);
      element?.removeEventListener("wheel", onInput);
    };
  }, [containerRef, lastInputMsRef, panelId]);
}

const HINT_AFTER_MS = 20_000;

/** A short gap in an exchange's candles mends itself unseen. */
function useRecoveryHint(status: RecoveryStatus | null): "retrying" | "gap" | null {
  const [isDue, setIsDue] = useState(false);
  const trouble = status === "retrying" || status === "gap" ? status : null;
  useEffect(() => {
    if (!trouble) {
      setIsDue(false);
      return;
    }
    const timer = setTimeout(() => setIsDue(true), HINT_AFTER_MS);
    return () => clearTimeout(timer);
  }, [trouble]);
  return isDue ? trouble : null;
}

function refitPriceAxis({ seriesRef, userScaledRef }: PanelRefs): void {
  quietly(() => {
    const axis = seriesRef.current?.priceScale();
    if (axis && !axis.options().autoScale) userScaledRef.current = true;
    else if (!userScaledRef.current) axis?.applyOptions({ autoScale: true });
  });
}
