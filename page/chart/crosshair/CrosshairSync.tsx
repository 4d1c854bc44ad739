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

/** The same place at the time of another clock. */
const placeAt = (place: Place, clock: (time: number) => number): Place => ({
  ...place,
  time: place.time === null ? null : clock(place.time),
});

const NOWHERE: Place = { time: null, price: null };

/** Shows the crosshair of a chart in all others of the same market, at the same time and price. */
export function CrosshairSync(chart: ChartOverlayProps) {
  const { panelId, chartRef, seriesRef, barsRef, onFrame, chartVersion } = chart;
  const basis = instrumentOf(chart.symbol).own;
  const barsAhead = useBarsAhead(chart);
  const ofNames = aheadOfNames(barsAhead, chart.timeframe);
  const clock = { ahead: barsAhead ?? ofNames, ofNames };
  const clockRef = useRef(clock);
  clockRef.current = clock;

  // Another version is another chart.
  useEffect(() => {
    const kit = chartRef.current;
    if (!kit) return;
    let told = NOWHERE;
    /** Where the pointer is on another chart, by this one's clock. */
    let shown = NOWHERE;

    const tell = (place: Place) => {
      if (place.time === told.time && place.price === told.price) return;
      told = place;
      sendEvent("brantel:crosshair", {
        quelle: panelId,
        basis,
        ...placeAt(place, (time) => utcOfBarTime(time, clockRef.current.ofNames)),
      });
    };
    const onMove = (event: MouseEventParams) => {
      // At each price the kit tells anew where the crosshair is, also of one that another chart has set.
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
      // It goes along when the chart is scrolled or scaled.
      onFrame(() => void (shown.time !== null && show())),
    ]);
  }, [panelId, basis, chartRef, seriesRef, barsRef, onFrame, chartVersion]);
  return null;
}

function placeOf({ point, time, paneIndex = 0 }: MouseEventParams, series: CandleSeries | null): Place {
  if (!point || typeof time !== "number") return NOWHERE;
  // The panes of indicators have other values.
  const price = paneIndex === 0 ? quietly(() => series?.coordinateToPrice(point.y)) : null;
  return { time, price: Number.isFinite(price) ? (price as number) : null };
}

function showAt({ time, price }: Place, kit: ChartApi, series: CandleSeries | null, bars: ChartBars): void {
  const bar = time === null ? null : clampedBarTime(bars, time);
  const view = kit.timeScale().getVisibleRange();
  // Out of view the kit would put it at the edge, on a bar of another time.
  const isInView = bar !== null && view !== null && bar >= (view.from as number) && bar <= (view.to as number);
  if (isInView && series && price !== null) kit.setCrosshairPosition(price, kitTime(bar), series);
  else kit.clearCrosshairPosition();
}

type ChartBars = readonly Pick<Candle, "time">[];

/** The time of the bar that ran at an instant, or of the nearest one; null without bars. */
const clampedBarTime = (bars: ChartBars, time: number): number | null =>
  bars[Math.max(0, lastBarAt(bars, time))]?.time ?? null;
