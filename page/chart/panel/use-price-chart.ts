import { useEffect, useReducer, useRef } from "react";
import { ChartToolsStore, QUICK_INDICATORS } from "../../state/workspace/chart-tools-store";
import { quietly } from "../kit";
import type { ChartStyle } from "../price-chart/chart-style";
import { type ChartLook, type ChartShape, PriceChart } from "../price-chart/price-chart";
import { quickReach } from "../price-chart/quick-indicators";
import { ChartControls } from "../price-lines/chart-controls";
import { textsOf } from "../texts/chart-texts";
import type { PanelRefs } from "./panel-refs";

export interface PriceChartInputs extends ChartShape {
  symbol: string;
  /** Identifies the data's source. The bars are kept for a new chart only if this value is the same. */
  dataIdentity: string;
  brokerConnId: string | null;
  hasBroker: boolean;
  /** False if the chart can't get candles: they come from another computer, which doesn't upload this timeframe. */
  isCharted: boolean;

  style: ChartStyle;
  digits: number;
  marginBars: number;
  futureBars: number;
  barsTick: number;
}

/**
 * Creates the panel's chart. Creates a new chart only if the symbol, the timeframe, the source of the data or the type
 * of chart changes. All other changes are applied to the existing chart. Returns a number that increases with each new
 * chart.
 */
export function usePriceChart(refs: PanelRefs, inputs: PriceChartInputs, onCreated: () => void): number {
  const { symbol, timeframe, dataIdentity, brokerConnId, hasBroker, kind, overlay, calendar } = inputs;
  const { style, digits, marginBars, futureBars, barsTick } = inputs;
  const [chartVersion, raiseChartVersion] = useReducer((version: number) => version + 1, 0);
  const quickIndicators = ChartToolsStore((state) => state.indicators);
  const create = useRef<() => () => void>(() => () => {});
  const latest = useRef(inputs);
  latest.current = inputs;
  const previousChart = useRef<PriceChart | null>(null);
  const lastLook = useRef<ChartLook | null>(null);

  create.current = () => {
    const element = refs.containerRef.current;
    if (!element) return () => {};
    const chart = new PriceChart(element, { kind, overlay, timeframe, calendar }, style, marginBars, futureBars);
    chart.waitBehind(previousChart.current);
    previousChart.current = null;
    chart.setDigits(digits);
    refs.priceChartRef.current = chart;
    refs.chartRef.current = chart.kit;
    refs.seriesRef.current = chart.candles;
    refs.whitespaceSeriesRef.current = chart.whitespace;

    const meta = refs.dataMetaRef.current;
    const isSameData = meta?.symbol === symbol && meta.timeframe === timeframe && meta.dataIdentity === dataIdentity;
    if (!isSameData) {
      refs.barsRef.current = [];
      refs.meansSinceRef.current = Number.POSITIVE_INFINITY;
      lastLook.current = null;
    }
    refs.dataMetaRef.current = { symbol, timeframe, dataIdentity };
    const bars = refs.barsRef.current;
    chart.setSeriesData(bars, 0);
    chart.showQuickIndicators(thoseWithBars(quickIndicators, refs), bars);
    refs.frames.follow(chart.kit);
    if (bars.length > 1 && lastLook.current) chart.lookAs(lastLook.current);
    else if (bars.length > 1) chart.fitView(bars);

    const stopWatching = watchPriceAxis(element, refs);
    const texts = textsOf(chart.candles);
    const controls = new ChartControls(element.parentElement ?? element, () => texts.redraw());
    texts.setObstacles(() => refs.barsRef.current, controls.boxes);
    const endFrames = refs.frames.onFrame(() => controls.keepAbove(chart.heightBelowCandles()));
    raiseChartVersion();
    onCreated();
    return () => {
      stopWatching();
      endFrames();
      controls.end();
      quietly(() => refs.rendererRef.current?.leave());
      lastLook.current = chart.look();
      const next = latest.current;
      const isOtherTimeframe =
        next.timeframe !== timeframe && next.symbol === symbol && next.dataIdentity === dataIdentity;
      if (isOtherTimeframe && next.isCharted) previousChart.current = chart.leave();
      else chart.remove();
      refs.rendererRef.current = null;
      refs.whitespaceSeriesRef.current = null;
      refs.seriesRef.current = null;
      refs.chartRef.current = null;
      refs.priceChartRef.current = null;
    };
  };

  // Create a new chart only when one of these values changes. `create` comes from the last render, so it uses the
  // current style and other inputs too.
  useEffect(
    () => create.current(),
    [symbol, timeframe, dataIdentity, brokerConnId, hasBroker, kind, overlay, calendar],
  );

  useEffect(() => refs.priceChartRef.current?.restyle(style, refs.barsRef.current), [refs, style]);
  useEffect(() => refs.priceChartRef.current?.setDigits(digits), [refs, digits]);
  useEffect(() => refs.priceChartRef.current?.setRightOffset(marginBars), [refs, marginBars]);
  useEffect(() => refs.priceChartRef.current?.setFutureBars(futureBars, refs.barsRef.current), [refs, futureBars]);
  useEffect(
    () => refs.priceChartRef.current?.showQuickIndicators(thoseWithBars(quickIndicators, refs), refs.barsRef.current),
    [refs, quickIndicators, barsTick],
  );
  useEffect(
    () => refs.prices.onPrice(() => refs.priceChartRef.current?.updateQuickIndicators(refs.barsRef.current)),
    [refs],
  );
  return chartVersion;
}

/**
 * Returns those of the toolbar's indicators for which enough bars are loaded. With too few bars, an average would have
 * wrong values.
 */
function thoseWithBars(ids: readonly string[], { needs }: PanelRefs): string[] {
  const withBars = QUICK_INDICATORS.map(({ id, label }) => {
    const isShown = ids.includes(id);
    return needs.need(label, isShown ? quickReach(id) : null) === "whole" && isShown ? [id] : [];
  });
  return withBars.flat();
}

/** Resets `userScaledRef` after a double-click on the price axis, because the axis then scales automatically again. */
function watchPriceAxis(element: HTMLElement, refs: PanelRefs): () => void {
  const onDoubleClick = () =>
    setTimeout(() => {
      if (quietly(() => refs.seriesRef.current?.priceScale().options().autoScale)) refs.userScaledRef.current = false;
    });
  element.addEventListener("dblclick", onDoubleClick);
  return () => element.removeEventListener("dblclick", onDoubleClick);
}
