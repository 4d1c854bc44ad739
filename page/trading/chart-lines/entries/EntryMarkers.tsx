import { useEffect } from "react";
import type { ChartOverlayProps } from "../../../chart/contract";
import { useSeriesMarkers } from "../../../chart/use-series-markers";
import { useEinstiege } from "../../crypto/entries/use-einstiege";
import { TranchenStore } from "../../crypto/tranchen-view-store";
import { entryMarkers } from "./entry-markers";

/** Draws an arrow at the candle of each entry of the open positions, if the user wants to see the entries. */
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

  const showMarkers = useSeriesMarkers({ seriesRef, barsRef, chartVersion }, "own");
  useEffect(() => {
    showMarkers(entries ? entryMarkers(entries, barsRef.current, showsSize ? precision : null) : []);
  }, [entries, showsSize, precision, showMarkers, barsRef, chartVersion, barsTick]);
  return null;
}
