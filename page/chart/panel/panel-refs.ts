import { type RefObject, useState } from "react";
import { BarNeeds } from "../../feeds/chart-data/bar-needs";
import type { ChartCandleView, ChartDataMeta } from "../../feeds/chart-data/types";
import type { Candle } from "../../state/types";
import type { ChartIndicators } from "../contract";
import type { CandleSeries, ChartApi, LineSeries } from "../kit";
import type { LiveBars } from "../live/live-bars";
import { PriceSignal } from "../live/price-signal";
import { ChartFrames } from "../price-chart/chart-frames";
import type { PriceChart } from "../price-chart/price-chart";

/** The objects that a chart panel keeps for its whole life. Changes inside them don't render the panel again. */
export interface PanelRefs {
  readonly containerRef: RefObject<HTMLDivElement | null>;
  readonly priceChartRef: RefObject<PriceChart | null>;
  readonly chartRef: RefObject<ChartApi | null>;
  readonly seriesRef: RefObject<CandleSeries | null>;
  readonly whitespaceSeriesRef: RefObject<LineSeries | null>;
  readonly rendererRef: RefObject<ChartIndicators | null>;
  readonly barsRef: RefObject<Candle[]>;
  /** The symbol, timeframe and source of the bars in `barsRef`. */
  readonly dataMetaRef: RefObject<ChartDataMeta | null>;
  /**
   * The start of the first bar that was changed by live prices, in seconds. Live prices are means of bid and ask, which
   * can have more decimals than the symbol's real prices. So the number of decimals isn't calculated from this bar and
   * newer ones.
   */
  readonly meansSinceRef: RefObject<number>;
  /** Knows how much history must be loaded for the indicators on the chart. */
  readonly needs: BarNeeds;
  /** True if the user has scaled the price axis. */
  readonly userScaledRef: RefObject<boolean>;
  readonly lastInputMsRef: RefObject<number>;
  readonly bitgetLastTickMsRef: RefObject<number>;
  readonly liveBarsRef: RefObject<LiveBars | null>;
  readonly frames: ChartFrames;
  readonly prices: PriceSignal;
  /** Lets the candle loader write to the current chart. It stays the same object when the panel creates a new chart. */
  readonly view: ChartCandleView;
}

export function usePanelRefs(): PanelRefs {
  return useState(createPanelRefs)[0];
}

const ref = <T>(current: T): RefObject<T> => ({ current });

function createPanelRefs(): PanelRefs {
  const priceChartRef = ref<PriceChart | null>(null);
  const liveBarsRef = ref<LiveBars | null>(null);
  const barsRef = ref<Candle[]>([]);
  return {
    containerRef: ref(null),
    priceChartRef,
    chartRef: ref(null),
    seriesRef: ref(null),
    whitespaceSeriesRef: ref(null),
    rendererRef: ref(null),
    barsRef,
    dataMetaRef: ref(null),
    needs: new BarNeeds(barsRef),
    meansSinceRef: ref(Number.POSITIVE_INFINITY),
    userScaledRef: ref(false),
    lastInputMsRef: ref(Number.NEGATIVE_INFINITY),
    bitgetLastTickMsRef: ref(0),
    liveBarsRef,
    frames: new ChartFrames(),
    prices: new PriceSignal(),
    view: {
      setSeriesData: (bars, from) => liveBarsRef.current?.write(bars, from) ?? false,
      clearSeries: () => priceChartRef.current?.clearSeries(),
      fitView: (bars) => priceChartRef.current?.fitView(bars),
      onVisibleRangeChange: (listener) => priceChartRef.current?.onVisibleRangeChange(listener) ?? (() => {}),
    },
  };
}
