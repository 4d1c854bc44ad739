import { createSeriesMarkers, type DataChangedScope, MismatchDirection, type Time } from "lightweight-charts";
import { useCallback, useEffect, useRef } from "react";
import type { ChartHandles } from "./contract";
import { type CandleSeries, kitTime, quietly } from "./kit";

/** A mark at the candle of its time. */
export interface CandleMarker {
  /** In seconds. */
  time: number;
  position: "belowBar" | "aboveBar";
  shape: "circle" | "arrowUp" | "arrowDown";
  color: string;
  size?: number;
  text?: string;
}

/**
 * Answers what shows these markers, ascending, in place of those before. To be called again when bars were loaded or a new
 * one began: a marker may belong to another candle then.
 */
export function useSeriesMarkers({ seriesRef, chartVersion }: Pick<ChartHandles, "seriesRef" | "chartVersion">) {
  const layer = useRef<MarkerLayer | null>(null);
  // Another version is another series, which has no markers yet.
  useEffect(
    () => () => {
      layer.current?.end();
      layer.current = null;
    },
    [chartVersion],
  );
  return useCallback(
    (markers: readonly CandleMarker[]) => {
      const series = seriesRef.current;
      if (!series || (markers.length === 0 && !layer.current)) return;
      quietly(() => {
        layer.current ??= createMarkerLayer(series);
        layer.current.show(markers);
      });
    },
    [seriesRef],
  );
}

type MarkerLayer = ReturnType<typeof createMarkerLayer>;

/**
 * The kit's own layer copies all bars and draws the whole chart once more at every price, even when it is empty, and goes
 * on with it after its end. So it sees a series that tells only of bars loaded anew, and holds no more than the first.
 */
function createMarkerLayer(series: CandleSeries) {
  const heard = new Set<(scope: DataChangedScope) => void>();
  const quiet: CandleSeries = Object.assign(Object.create(series), {
    data: () => [series.dataByIndex(0, MismatchDirection.NearestRight)].filter((bar) => bar !== null),
    subscribeDataChanged(listener: (scope: DataChangedScope) => void) {
      const onlyFull = (scope: DataChangedScope) => scope === "full" && listener(scope);
      heard.add(onlyFull);
      series.subscribeDataChanged(onlyFull);
    },
  });
  const markers = createSeriesMarkers<Time>(quiet, []);
  return {
    show: (next: readonly CandleMarker[]) =>
      markers.setMarkers(next.map(({ time, ...marker }) => ({ ...marker, time: kitTime(time) }))),
    end() {
      for (const listener of heard) quietly(() => series.unsubscribeDataChanged(listener));
      quietly(() => markers.detach());
    },
  };
}
