import { useCallback, useEffect, useRef, useState } from "react";
import { instrumentOf } from "../../state/accounts/symbols/instrument";
import type { ChartOverlayProps } from "../contract";
import { quietly } from "../kit";
import { collectLines, fittedLevels } from "../line-groups";
import { useLevelsInView } from "./levels-in-view";
import { labelLevelsInView } from "./native-lines";
import { PriceLinePills } from "./PriceLinePills";
import { useAlertLines } from "./use-alert-lines";

/** Shows all price lines of the chart: alerts, and the lines of all overlays. */
export function ChartPriceLines(chart: ChartOverlayProps) {
  const { symbol, digits } = chart;
  const shown = chart.exchangeRecord((record) => record.lines);
  const sources = [useAlertLines(chart), ...Object.values(shown)];
  const groups = sources.map(({ lines }) => lines);

  const [dragging, setDragging] = useState(false);
  const latest = useRef(sources);
  latest.current = sources;
  const onDraggingChange = useCallback((now: boolean) => {
    setDragging(now);
    for (const source of latest.current) source.onDraggingChange?.(now);
  }, []);
  const fitted = fittedLevels(groups);
  useLevelsInView(chart, fitted, dragging);
  const levels = [...new Set(fitted.map(({ price }) => price).filter((price) => price > 0))].sort().join();
  const { refitPriceAxis, seriesRef, onFrame } = chart;
  // Adapt the price axis to the levels, but not during a drag, because the level would move away from the pointer.
  useEffect(() => {
    if (!dragging) refitPriceAxis();
  }, [levels, dragging, refitPriceAxis]);
  useEffect(() => {
    const label = () => seriesRef.current && labelLevelsInView(seriesRef.current);
    return onFrame(() => quietly(label));
  }, [seriesRef, onFrame]);

  return (
    <PriceLinePills
      chart={chart}
      lines={collectLines(groups)}
      figures={{ digits, pipSize: instrumentOf(symbol, { digits }).pip }}
      onDraggingChange={onDraggingChange}
    />
  );
}
