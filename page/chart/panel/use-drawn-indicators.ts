import { useEffect, useReducer } from "react";
import { useIndicators } from "../../indicators/indicator-store";
import type { IndicatorContext } from "../contract";
import { indicatorEngine } from "../overlay-slots";
import type { PanelRefs } from "./panel-refs";

/** Brings the chart's indicators in line with the panel's list of them, and with the bars. */
export function useDrawnIndicators(
  { rendererRef, barsRef }: PanelRefs,
  panelId: string,
  context: IndicatorContext,
  chartVersion: number,
  barsTick: number,
): void {
  const instances = useIndicators(panelId);
  const [recomputed, recompute] = useReducer((count: number) => count + 1, 0);
  useEffect(() => indicatorEngine()?.onRecompute(recompute), []);

  useEffect(() => {
    if (!rendererRef.current || barsRef.current.length === 0) return;
    try {
      rendererRef.current.setKontext(context);
      rendererRef.current.sync(
        instances.filter((instance) => !instance.versteckt),
        barsRef.current,
      );
    } catch (error) {
      console.error("[indicators] sync failed", error);
    }
  }, [rendererRef, barsRef, instances, context, chartVersion, barsTick, recomputed]);
}
