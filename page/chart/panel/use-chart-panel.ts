import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import type { ChartDataSource, RecoveryStatus } from "../../feeds/chart-data/types";
import { useChartCandles } from "../../feeds/chart-data/use-chart-candles";
import { isUploaded } from "../../state/accounts/history-upload";
import { useIsMarketClosed } from "../../state/price-freshness/market-rests";
import { useEvent } from "../../state/window-events";
import { ChartToolsStore } from "../../state/workspace/chart-tools-store";
import { useLinkedSymbol, useLinkedTimeframe } from "../../state/workspace/panel-links";
import { useChartKind, useFutureBars, useHaOverlay } from "../chart-prefs-store";
import type { ChartDialogId, ChartOverlayProps, ChartPanelModel, OpenChartDialogs } from "../contract";
import { createExchangeRecord } from "../exchange-record";
import { quietly } from "../kit";
import { chartInUse, useOpenChart } from "../open-charts";
import { usePanelRefs } from "./panel-refs";
import { useCandleGap } from "./use-candle-gap";
import { useChartHandles } from "./use-chart-handles";
import { useChartStyle } from "./use-chart-style";
import { useCrosshairMode } from "./use-crosshair-mode";
import { useLivePrices } from "./use-live-prices";
import { usePanelLife } from "./use-panel-life";
import { usePanelSource } from "./use-panel-source";
import { usePriceChart } from "./use-price-chart";
import { usePriceDigits } from "./use-price-digits";
import { useRecoveryHint } from "./use-recovery-hint";
import { useSwingLevels } from "./use-swing-levels";
import { useTradingWeek } from "./use-trading-week";

export interface ChartPanelOptions {
  panelId: string;
  /** The symbol to show while the link group has none. */
  symbol: string;
  timeframe: string;
  setTitle?: ((title: string) => void) | undefined;
}

/**
 * Creates and manages a panel's chart with its candles, live prices and look. Returns all that the panel's view needs.
 */
export function useChartPanel({ panelId, setTitle, ...fallback }: ChartPanelOptions): ChartPanelModel {
  const { symbol, setSymbol, group } = useLinkedSymbol(panelId, fallback.symbol);
  const { timeframe, setTimeframe, changeTimeframe } = useLinkedTimeframe(panelId, fallback.timeframe);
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
  const digits = usePriceDigits(refs, { symbol, barsTick, brokerConnId, viewSymbol: source.viewSymbol });

  // Call this hook first, because the effects of the following hooks write into the chart that it creates.
  const chartVersion = usePriceChart(
    refs,
    {
      symbol,
      timeframe,
      dataIdentity,
      brokerConnId,
      hasBroker,
      isCharted: !data.isElsewhere || isUploaded(timeframe),
      kind: chartKind,
      overlay: chartKind === "heikin-ashi" ? haOverlay.mode : "off",
      calendar: cryptoBound && cryptoSupported,
      style,
      digits,
      marginBars,
      futureBars,
      barsTick,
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
    setRecoveryStatus,
  });
  const live = { ...data, panelId, symbol, timeframe, chartVersion, hasRealCandles, marginBars, autoScroll };
  const streamStatus = useLivePrices(refs, { ...live, requestRecovery, barsChanged });

  useTradingWeek(refs, {
    chartVersion,
    timeframe,
    // Request the trading hours only after the candles are loaded, because the request would delay the candles.
    connectionId: hasRealCandles ? brokerConnId : null,
    symbol: source.viewSymbol,
    isElsewhere: data.isElsewhere,
  });
  useCrosshairMode(refs, chartVersion);
  const gapAfter = useCandleGap(refs, { ...live, connectionId: brokerConnId, symbol: source.viewSymbol });
  const recoveryHint = useRecoveryHint(recoveryStatus);
  useSwingLevels(refs, panelId, symbol, barsTick, gapAfter === null && recoveryHint !== "gap");
  usePanelLife(refs, panelId, symbol);
  const isSeen = () => refs.containerRef.current?.isConnected === true;
  useOpenChart({ panelId, group, symbol, timeframe, isSeen, changeTimeframe });
  useEffect(() => void quietly(() => setTitle?.(`Chart — ${symbol}`)), [setTitle, symbol]);

  const { openDialogs, openDialog, closeDialog } = useChartDialogs(panelId);
  const handles = useChartHandles(refs);
  const { exchangeId, pair } = crypto;
  const exchangeRecord = useMemo(() => createExchangeRecord(exchangeId, pair), [exchangeId, pair]);
  const overlay = useSteady<ChartOverlayProps>({
    ...handles,
    panelId,
    group,
    symbol,
    viewSymbol: source.viewSymbol,
    timeframe,
    chartKind,
    digits,
    chartVersion,
    barsTick,
    dataSource,
    brokerBinding: source.brokerBinding,
    marketType: market.marketType,
    crypto,
    rests: useIsMarketClosed(brokerConnId, source.viewSymbol),
    hasCandles: hasRealCandles,
    exchangeRecord,
    look: style,
    rightMargin,
    openDialog,
  });
  return {
    overlay,
    setSymbol,
    setTimeframe,
    haOverlay,
    source,
    market,
    hasBroker,
    lacksSource: data.lacksSource,
    isElsewhere: data.isElsewhere,
    cryptoBound,
    hasRealCandles,
    loadingOlder,
    streamStatus: source.isReconnecting ? "dead" : streamStatus,
    recoveryHint,
    gapAfter: gapAfter ?? null,
    setRightMargin,
    autoScroll,
    setAutoScroll,
    openDialogs,
    closeDialog,
  };
}

/** Returns the previous object if no field has changed, so that the overlays aren't rendered without need. */
function useSteady<T extends object>(next: T): T {
  const kept = useRef(next);
  const fields = Object.keys(next) as (keyof T)[];
  if (fields.some((field) => kept.current[field] !== next[field])) kept.current = next;
  return kept.current;
}

function useChartDialogs(panelId: string) {
  const [openDialogs, setOpenDialogs] = useState<OpenChartDialogs>({});
  const openDialog = useCallback((dialog: ChartDialogId, subject?: string) => {
    setOpenDialogs((open) => ({ ...open, [dialog]: { subject } }));
  }, []);
  const closeDialog = useCallback((dialog: ChartDialogId) => {
    setOpenDialogs(({ [dialog]: _, ...open }) => open);
  }, []);
  useEvent("brantel:open-indicator-picker", () => {
    if (chartInUse()?.panelId === panelId) openDialog("indicatorPicker");
  });
  return { openDialogs, openDialog, closeDialog };
}
