import { useEffect, useReducer, useRef } from "react";
import type { ChartOverlayProps } from "../../chart/contract";
import { quietly } from "../../chart/kit";
import { useBarsAhead } from "../../chart/use-bars-ahead";
import { useIndicators } from "../indicator-store";
import { subscribeIndicatorRecompute } from "../recompute";
import { IndicatorManager } from "./indicator-manager";

/** Updates the drawn indicators when the panel's list of indicators or the bars change. */
export function DrawnIndicators(chart: ChartOverlayProps): null {
  const { panelId, symbol, viewSymbol, timeframe, dataSource, marketType } = chart;
  const { connectionId, broker = "" } = chart.brokerBinding ?? {};
  const { chartRef, seriesRef, rendererRef, barsRef, chartVersion, barsTick, need } = chart;
  const barsAhead = useBarsAhead(chart);
  const instances = useIndicators(panelId);
  const [recomputed, recompute] = useReducer((count: number) => count + 1, 0);
  useEffect(() => subscribeIndicatorRecompute(recompute), []);
  const managerRef = useRef<IndicatorManager | null>(null);

  useEffect(() => {
    const [kit, candles] = chartVersion > 0 ? [chartRef.current, seriesRef.current] : [];
    const renderer = kit && candles ? new IndicatorManager(kit, candles, need) : null;
    managerRef.current = rendererRef.current = renderer;
    return () => {
      // If the chart itself is removed, `rendererRef` is already empty, and the indicators disappear with the chart.
      if (rendererRef.current !== renderer) return;
      quietly(() => renderer?.dispose());
      rendererRef.current = null;
    };
  }, [chartRef, seriesRef, rendererRef, need, chartVersion]);

  useEffect(() => {
    const manager = managerRef.current;
    if (!manager || manager !== rendererRef.current) return;
    const quelle = dataSource === "bitget" ? dataSource : null;
    try {
      const isElsewhere = dataSource === "server";
      const account = quelle || !connectionId ? null : { connectionId, broker, symbol: viewSymbol, isElsewhere };
      manager.setKontext({ symbol, barsAhead, timeframe, quelle, marktTyp: quelle && marketType, account });
      manager.sync(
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
    connectionId,
    broker,
    viewSymbol,
    chartVersion,
    barsTick,
    recomputed,
  ]);
  return null;
}
