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

/** What lives beside the renders of a chart panel. */
export interface PanelRefs {
  readonly containerRef: RefObject<HTMLDivElement | null>;
  readonly priceChartRef: RefObject<PriceChart | null>;
  readonly chartRef: RefObject<ChartApi | null>;
  readonly seriesRef: RefObject<CandleSeries | null>;
  readonly whitespaceSeriesRef: RefObject<LineSeries | null>;
  readonly rendererRef: RefObject<ChartIndicators | null>;
  readonly barsRef: RefObject<Candle[]>;
  /** What the bars are. */
  readonly dataMetaRef: RefObject<ChartDataMeta | null>;
  /**
   * The first bar moved by means of bid and ask, in seconds. They have more decimals than the symbol, so these bars
   * must not decide how prices are written, nor to what step a dragged stop is rounded.
   */
  readonly meansSinceRef: RefObject<number>;
  /** Of what is drawn on the chart. */
  readonly needs: BarNeeds;
  /** The user has taken over the price axis. */
  readonly userScaledRef: RefObject<boolean>;
  readonly lastInputMsRef: RefObject<number>;
  readonly bitgetLastTickMsRef: RefObject<number>;
  readonly liveBarsRef: RefObject<LiveBars | null>;
  readonly frames: ChartFrames;
  readonly prices: PriceSignal;
  /** For the candle loader, which may outlive a chart. */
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
