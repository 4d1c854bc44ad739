import { useCallback, useRef, useState } from "react";
import { pipSize } from "../../state/accounts/symbols/symbol-maths";
import type { ChartOverlayProps } from "../contract";
import { useLevelsInView } from "./levels-in-view";
import { collectLines, fittedLevels } from "./line-groups";
import { PriceLinePills } from "./PriceLinePills";
import { useAlertLines } from "./use-alert-lines";
import { useAxisFollowsLines } from "./use-axis-follows-lines";

/** Every price level that the terminal knows for the chart's symbol. */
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
  useAxisFollowsLines(
    chart.refitPriceAxis,
    fitted.map(({ price }) => price),
    dragging,
  );

  return (
    <PriceLinePills
      chart={chart}
      lines={collectLines(groups)}
      figures={{ digits, pipSize: pipSize(symbol) }}
      onDraggingChange={onDraggingChange}
    />
  );
}
