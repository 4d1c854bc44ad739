import { useEffect, useReducer } from "react";
import { useIndicators } from "../../indicators/indicator-store";
import { useLoaded } from "../../ui";
import type { ChartOverlayProps } from "../contract";
import { quietly } from "../kit";
import { type IndicatorEngine, useChartOverlays } from "../overlays";
import { useBarsAhead } from "../use-bars-ahead";

/** The panel's indicators; their code comes with the first one. */
export function DrawnIndicators({ chart }: { chart: ChartOverlayProps }) {
  const { indicators } = useChartOverlays();
  const hasSome = useIndicators(chart.panelId).length > 0;
  const engine = useLoaded(hasSome ? indicators : undefined);
  return engine ? <Drawn engine={engine} chart={chart} /> : null;
}

/** Brings what is drawn in line with the panel's list, and with the bars. */
function Drawn({ engine, chart }: { engine: IndicatorEngine; chart: ChartOverlayProps }) {
  const { panelId, symbol, timeframe, dataSource, marketType } = chart;
  const { chartRef, seriesRef, rendererRef, barsRef, chartVersion, barsTick } = chart;
  const barsAhead = useBarsAhead(chart);
  const instances = useIndicators(panelId);
  const [recomputed, recompute] = useReducer((count: number) => count + 1, 0);
  useEffect(() => engine.onRecompute(recompute), [engine]);

  useEffect(() => {
    const [kit, candles] = chartVersion > 0 ? [chartRef.current, seriesRef.current] : [];
    const renderer = kit && candles ? engine.create(kit, candles) : null;
    rendererRef.current = renderer;
    return () => {
      // A chart that goes takes its indicators off itself, while it still stands.
      if (rendererRef.current !== renderer) return;
      quietly(() => renderer?.dispose());
      rendererRef.current = null;
    };
  }, [engine, chartRef, seriesRef, rendererRef, chartVersion]);

  useEffect(() => {
    if (!rendererRef.current) return;
    const quelle = dataSource === "bitget" ? dataSource : null;
    try {
      rendererRef.current.setKontext({ symbol, barsAhead, timeframe, quelle, marktTyp: quelle && marketType });
      rendererRef.current.sync(
        instances.filter((instance) => !instance.versteckt),
        barsRef.current,
      );
    } catch (error) {
      console.error("[indicators] sync failed", error);
    }
  }, [
    rendererRef,
    barsRef,
    instances,
    symbol,
    barsAhead,
    timeframe,
    dataSource,
    marketType,
    chartVersion,
    barsTick,
    recomputed,
  ]);
  return null;
}
