import { useEffect } from "react";
import { SettingsStore } from "../../state/settings-store";
import { ChartToolsStore } from "../../state/workspace/chart-tools-store";
import { effectiveMagnetMode } from "../chart-look";
import { holdScroll } from "../kit";
import type { PanelRefs } from "./panel-refs";

/**
 * While the user draws, stops scrolling and hides the crosshair. Otherwise, sets whether the crosshair snaps to prices.
 */
export function useCrosshairMode({ priceChartRef }: PanelRefs, chartVersion: number): void {
  const isDrawing = ChartToolsStore((state) => state.drawingTool !== "none");
  const magnet = SettingsStore((state) => state.magnetModus);

  useEffect(() => {
    const chart = chartVersion > 0 ? priceChartRef.current : null;
    if (!chart || !isDrawing) return;
    return holdScroll(chart.kit);
  }, [priceChartRef, chartVersion, isDrawing]);

  useEffect(() => {
    const chart = chartVersion > 0 ? priceChartRef.current : null;
    if (!chart) return;
    if (isDrawing) {
      chart.setCrosshair("hidden");
      return;
    }
    let held = false;
    const apply = () => chart.setCrosshair(effectiveMagnetMode(magnet, held) === "stark" ? "magnet" : "free");
    const hold = (now: boolean) => {
      if (now === held) return;
      held = now;
      apply();
    };
    const onKey = (event: KeyboardEvent) => {
      if (event.key === "Control" || event.key === "Meta") hold(event.type === "keydown");
    };
    const onBlur = () => hold(false);
    apply();
    window.addEventListener("keydown", onKey);
    window.addEventListener("keyup", onKey);
    window.addEventListener("blur", onBlur);
    return () => {
      window.removeEventListener("keydown", onKey);
      window.removeEventListener("keyup", onKey);
      window.removeEventListener("blur", onBlur);
    };
  }, [priceChartRef, chartVersion, isDrawing, magnet]);
}
