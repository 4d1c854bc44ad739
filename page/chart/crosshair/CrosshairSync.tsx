import type { MouseEventParams } from "lightweight-charts";
import { useEffect, useRef } from "react";
import { instrumentOf } from "../../state/accounts/symbols/instrument";
import { endOfAll } from "../../state/end-of-all";
import type { Candle } from "../../state/types";
import { onEvent, sendEvent } from "../../state/window-events";
import { aheadOfNames, barTimeOf, utcOfBarTime } from "../bar-time";
import type { ChartOverlayProps } from "../contract";
import { type CandleSeries, type ChartApi, kitTime, quietly } from "../kit";
import { lastBarAt } from "../last-bar-at";
import { useBarsAhead } from "../use-bars-ahead";

interface Place {
  time: number | null;
  price: number | null;
}

/** Returns the same time and price, with the time converted by `clock`. */
const placeAt = (place: Place, clock: (time: number) => number): Place => ({
  ...place,
  time: place.time === null ? null : clock(place.time),
});

const NOWHERE: Place = { time: null, price: null };

/** Shows a chart's crosshair also on all other charts of the same market, at the same price and candle time. */
export function CrosshairSync(chart: ChartOverlayProps) {
  const { panelId, chartRef, seriesRef, barsRef, onFrame, chartVersion } = chart;
  const basis = instrumentOf(chart.symbol).own;
  const barsAhead = useBarsAhead(chart);
  const ofNames = aheadOfNames(barsAhead, chart.timeframe);
  const clock = { ahead: barsAhead ?? ofNames, ofNames };
  const clockRef = useRef(clock);
  clockRef.current = clock;

  // When `chartVersion` changes, the panel has a new chart, so subscribe again.
  useEffect(() => {
    const kit = chartRef.current;
    if (!kit) return;
    let lastSent = NOWHERE;
    /**
     * The time and price under the pointer on another chart. The time is converted to the clock of this chart's bars.
     */
    let shown = NOWHERE;

    const tell = (place: Place) => {
      if (place.time === lastSent.time && place.price === lastSent.price) return;
      lastSent = place;
      sendEvent("brantel:crosshair", {
        quelle: panelId,
        basis,
        ...placeAt(place, (time) => utcOfBarTime(time, clockRef.current.ofNames)),
      });
    };
    const onMove = (event: MouseEventParams) => {
      // Ignore events without a pointer move. The chart library also sends an event after each new price, but then the
      // crosshair may come from another chart and must not be sent back.
      if (event.point && !event.sourceEvent) return;
      shown = NOWHERE;
      tell(placeOf(event, seriesRef.current));
    };
    const show = () => quietly(() => showAt(shown, kit, seriesRef.current, barsRef.current));

    kit.subscribeCrosshairMove(onMove);
    return endOfAll([
      () => tell(NOWHERE),
      () => quietly(() => kit.unsubscribeCrosshairMove(onMove)),
      onEvent("brantel:crosshair", ({ quelle, basis: other, time, price }) => {
        if (quelle === panelId || other !== basis) return;
        shown = price === null ? NOWHERE : placeAt({ time, price }, (utc) => barTimeOf(utc, clockRef.current.ahead));
        show();
      }),
      // When the chart is scrolled or scaled, set the crosshair again, so that it keeps its time and price.
      onFrame(() => void (shown.time !== null && show())),
    ]);
  }, [panelId, basis, chartRef, seriesRef, barsRef, onFrame, chartVersion]);
  return null;
}

function placeOf({ point, time, paneIndex = 0 }: MouseEventParams, series: CandleSeries | null): Place {
  if (!point || typeof time !== "number") return NOWHERE;
  // Only pane 0 shows prices. The other panes show indicators.
  const price = paneIndex === 0 ? quietly(() => series?.coordinateToPrice(point.y)) : null;
  return { time, price: Number.isFinite(price) ? (price as number) : null };
}

function showAt({ time, price }: Place, kit: ChartApi, series: CandleSeries | null, bars: ChartBars): void {
  const bar = time === null ? null : clampedBarTime(bars, time);
  const view = kit.timeScale().getVisibleRange();
  // Hide the crosshair if its bar isn't visible. The chart library would show it at the edge, on another bar.
  const isInView = bar !== null && view !== null && bar >= (view.from as number) && bar <= (view.to as number);
  if (isInView && series && price !== null) kit.setCrosshairPosition(price, kitTime(bar), series);
  else kit.clearCrosshairPosition();
}

type ChartBars = readonly Pick<Candle, "time">[];

/**
 * Returns the time of the bar that was running at `time`, or of the first bar if all began later. Null without bars.
 */
const clampedBarTime = (bars: ChartBars, time: number): number | null =>
  bars[Math.max(0, lastBarAt(bars, time))]?.time ?? null;
