import { useEffect, useMemo, useRef, useState } from "react";
import type { ChartOverlayProps } from "../../chart/contract";
import { type ChartApi, kitTime, quietly } from "../../chart/kit";
import { useSeriesLayer } from "../../chart/series-layer";
import { ChartNotice } from "../../controls/ChartNotice";
import { hexToRgbTriplet } from "../../state/theme/theme-colors";
import { useT } from "../../texts";
import { isWindowSeen } from "../../ui";
import { OrderflowStore } from "../source/orderflow-store";
import { followTrades } from "./follow-trades";
import { createFootprintLayer, GOOD_SPACING, LEAST_SPACING, type ShownFootprints } from "./footprint-layer";
import { useFootprintSettings } from "./footprint-store";
import { Footprints } from "./footprints";
import { missingText } from "./missing-text";
import { footprintTradeSource, type TradeSource } from "./trade-source";

const REFRESH_MS = 400;
/** The number of empty bars that `widenBars` leaves to the right of the newest bar. */
const ROOM_BEHIND = 3;

/** Shows how much was bought and sold at each price within a candle. */
export function FootprintOverlay(chart: ChartOverlayProps) {
  const t = useT();
  const { panelId, symbol, timeframe, dataSource, barsRef, visibleBars, look } = chart;
  const settings = useFootprintSettings(panelId);
  const unit = OrderflowStore((state) => state.unit);
  const source = dataSource && footprintTradeSource(dataSource, symbol);
  const news = useFootprints(chart, source);
  useReadableWidth(chart, source !== null);

  const { background, bull, bear } = look.design;
  const colours = useMemo(() => ({ background, ink: inkOn(background), bull, bear }), [background, bull, bear]);
  const shown = useMemo<ShownFootprints | null>(
    () =>
      news && {
        footprints: news.footprints,
        settings,
        unit,
        bars: barsRef,
        visibleBars,
        colours,
        missingText: (begin, missing) => missingText(t, timeframe, begin, missing),
      },
    [news, settings, unit, barsRef, visibleBars, colours, t, timeframe],
  );
  useSeriesLayer(chart, createFootprintLayer, shown);

  if (!dataSource || source) return null;
  return (
    <ChartNotice tone="warning" label={t("chart.footprint.overlayLabel")}>
      {t("chart.footprint.mtNoData")}
    </ChartNotice>
  );
}

/** Returns the text colour with the strongest contrast to the background, because the numbers are small. */
function inkOn(background: string): string {
  const [red = 0, green = 0, blue = 0] = (hexToRgbTriplet(background) ?? "").split(" ").map(Number);
  return 0.3 * red + 0.6 * green + 0.1 * blue > 128 ? "#10151d" : "#ebf0f5";
}

/**
 * Returns the chart's footprints. Returns them in a new object when the chart must be repainted to show new trades.
 * This isn't necessary if a new price has already redrawn the chart.
 */
function useFootprints({ symbol, timeframe, containerRef }: ChartOverlayProps, source: TradeSource | null) {
  const [news, setNews] = useState<{ footprints: Footprints } | null>(null);
  useEffect(() => {
    if (!source) return;
    const footprints = new Footprints(timeframe);
    setNews({ footprints });
    const stop = followTrades(symbol, source, footprints);
    const timer = setInterval(() => {
      if (!isWindowSeen() || !containerRef.current?.isConnected) return;
      if (footprints.hasUnpainted) setNews({ footprints });
      footprints.publish();
    }, REFRESH_MS);
    return () => {
      stop();
      clearInterval(timer);
      setNews(null);
    };
    // Start again when the timeframe changes, because the trades are grouped by bar.
  }, [symbol, timeframe, source, containerRef]);
  return news;
}

/** Widens the bars once, so that the numbers can be read. Later changes of the width by the user are kept. */
function useReadableWidth({ chartRef, barsRef, barsTick }: ChartOverlayProps, isWanted: boolean): void {
  const isDone = useRef(false);
  useEffect(() => {
    const newest = barsRef.current.at(-1);
    if (!isWanted || isDone.current || !newest) return;
    isDone.current = quietly(() => widenBars(chartRef.current, newest.time)) ?? false;
  }, [isWanted, chartRef, barsRef, barsTick]);
}

/** Widens the bars and keeps the newest bar in view. Returns false if the chart hasn't been drawn yet. */
function widenBars(chart: ChartApi | null, newestTime: number): boolean {
  const scale = chart?.timeScale();
  const view = scale?.getVisibleLogicalRange();
  const newest = scale?.timeToIndex(kitTime(newestTime), true);
  if (!scale || !view || typeof newest !== "number") return false;
  if (scale.options().barSpacing >= LEAST_SPACING) return true;
  const to = Math.min(view.to, newest + ROOM_BEHIND);
  scale.setVisibleLogicalRange({ from: to - scale.width() / GOOD_SPACING, to });
  return true;
}
