import { createSeriesMarkers, type ISeriesMarkersPluginApi, type Time } from "lightweight-charts";
import { useEffect, useRef } from "react";
import type { ChartOverlayProps } from "../../../chart/contract";
import { kitTime, quietly } from "../../../chart/kit";
import { useEinstiege } from "../../crypto/entries/entries-feed";
import { TranchenStore } from "../../crypto/tranchen-view-store";
import { entryMarkers } from "./entry-markers";

/** An arrow at the candle of each entry of the open positions, while the user wants to see them. */
export function EntryMarkers({
  crypto,
  exchangeRecord,
  seriesRef,
  barsRef,
  chartVersion,
  barsTick,
}: ChartOverlayProps) {
  const { connected, exchangeId, pair } = crypto;
  const isWanted = TranchenStore(({ aktiv, ansicht }) => aktiv && ansicht.marken) && connected && exchangeId !== null;
  const showsSize = TranchenStore(({ ansicht }) => ansicht.groesse);
  const precision = exchangeRecord((record) => record.rule?.quantityPrecision) ?? 4;
  const stand = useEinstiege(exchangeId, pair, isWanted);
  const entries = isWanted && stand.art === "da" ? stand.antwort : null;

  const layer = useRef<ISeriesMarkersPluginApi<Time> | null>(null);
  // Another version is another series, which has no markers yet.
  useEffect(
    () => () => {
      quietly(() => layer.current?.detach());
      layer.current = null;
    },
    [chartVersion],
  );

  useEffect(() => {
    const series = seriesRef.current;
    const markers = entries ? entryMarkers(entries, barsRef.current, showsSize ? precision : null) : [];
    // Even an empty layer has the kit go through all bars and draw twice at each price, also after it was detached.
    if (!series || (markers.length === 0 && !layer.current)) return;
    quietly(() => {
      layer.current ??= createSeriesMarkers<Time>(series, []);
      layer.current.setMarkers(markers.map(({ time, ...marker }) => ({ ...marker, time: kitTime(time) })));
    });
  }, [entries, showsSize, precision, seriesRef, barsRef, chartVersion, barsTick]);
  return null;
}
