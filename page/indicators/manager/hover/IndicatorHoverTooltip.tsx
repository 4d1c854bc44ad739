import type { MouseEventParams } from "lightweight-charts";
import { useEffect, useState } from "react";
import type { ChartIndicators, ChartOverlayProps, IndicatorHit } from "../../../chart/contract";
import { type ChartApi, quietly } from "../../../chart/kit";
import { SCHILD_ID_PREFIX } from "../../positions/position-lines-layer";
import styles from "./IndicatorHoverTooltip.module.css";

interface Shown extends IndicatorHit {
  /** The position of the pointer on the chart, in px. */
  x: number;
  y: number;
}

/** If the pointer is less than this many px from the right edge, the tooltip opens to the left. */
const EDGE = 200;

/** Shows the name of the line under the pointer, and the line's value there. */
export function IndicatorHoverTooltip({ chartRef, containerRef, rendererRef, chartVersion }: ChartOverlayProps) {
  const [shown, setShown] = useState<Shown | null>(null);
  // A new `chartVersion` means a new chart, so subscribe again.
  useEffect(() => {
    const chart = chartRef.current;
    const container = containerRef.current;
    if (!chart || !container) return;
    const onMove = (event: MouseEventParams) => {
      const pointer = event.sourceEvent;
      // Ignore events without a pointer: the chart library also moves the crosshair itself, for example on each price.
      if (event.point && !pointer) return;
      const hit = event.point && quietly(() => hitUnder(event, chart, rendererRef.current));
      const place = container.getBoundingClientRect();
      setShown(hit && pointer ? { ...hit, x: pointer.clientX - place.left, y: pointer.clientY - place.top } : null);
    };
    const hide = () => setShown(null);
    const timeScale = chart.timeScale();
    chart.subscribeCrosshairMove(onMove);
    // After scrolling, another candle is under the pointer, so hide the tooltip.
    timeScale.subscribeVisibleLogicalRangeChange(hide);
    return () => {
      quietly(() => chart.unsubscribeCrosshairMove(onMove));
      quietly(() => timeScale.unsubscribeVisibleLogicalRangeChange(hide));
      hide();
    };
  }, [chartRef, containerRef, rendererRef, chartVersion]);

  if (!shown) return null;
  const { linie, indikator, wert, x, y } = shown;
  const width = containerRef.current?.clientWidth ?? 0;
  const side = width > 0 && x > width - EDGE ? { right: width - x + 12 } : { left: x + 14 };
  return (
    <div role="tooltip" className={styles.tooltip} style={{ ...side, top: y + 14 }}>
      <div>
        <b>{linie}</b> {wert !== null && <span className={styles.value}>{wert}</span>}
      </div>
      {indikator !== null && <div className={styles.indicator}>{indikator}</div>}
    </div>
  );
}

function hitUnder(event: MouseEventParams, chart: ChartApi, indicators: ChartIndicators | null): IndicatorHit | null {
  const { hoveredObjectId: id, paneIndex = 0, sourceEvent } = event;
  if (typeof id === "string" && id.startsWith(SCHILD_ID_PREFIX))
    return { linie: id.slice(SCHILD_ID_PREFIX.length), indikator: null, wert: null };
  const pane = chart.panes()[paneIndex]?.getHTMLElement()?.getBoundingClientRect();
  if (!pane || !sourceEvent) return null;
  return indicators?.hitAt(paneIndex, sourceEvent.clientX - pane.left, sourceEvent.clientY - pane.top) ?? null;
}
