import { useEffect } from "react";
import { aheadOfNames, utcOfBarTime } from "../../chart/bar-time";
import type { ChartOverlayProps } from "../../chart/contract";
import { quietly } from "../../chart/kit";
import { useBarsAhead } from "../../chart/use-bars-ahead";
import { ChartNotice } from "../../controls/ChartNotice";
import { IndicatorStore, useIndicators } from "../indicator-store";
import { VwapAnchorPickStore } from "../vwap-anchor-pick";

/** Lets the user click the candle from which a VWAP counts. */
export function VwapAnchorPick(chart: ChartOverlayProps) {
  const { panelId, timeframe, chartRef, barsRef, chartVersion } = chart;
  const ahead = aheadOfNames(useBarsAhead(chart), timeframe);
  const wanted = VwapAnchorPickStore(({ aktiv }) => (aktiv?.panelId === panelId ? aktiv.instanceId : null));
  // It may be removed before its candle is clicked.
  const instanceId = useIndicators(panelId).find(({ id }) => id === wanted)?.id ?? null;
  // Another version is another chart.
  useEffect(() => {
    const kit = chartRef.current;
    if (!kit || instanceId === null) return;
    const { beenden } = VwapAnchorPickStore.getState();
    const onClick = ({ time }: { time?: unknown }) => {
      const newest = barsRef.current.at(-1);
      // Behind the newest candle there are times too, but nothing to count.
      if (typeof time !== "number" || !newest || time > newest.time) return;
      const ankerZeit = utcOfBarTime(time, ahead);
      IndicatorStore.getState().update(panelId, instanceId, { params: { anker: "manuell", ankerZeit } });
      beenden();
    };
    const onKey = ({ key }: KeyboardEvent) => key === "Escape" && beenden();
    kit.subscribeClick(onClick);
    window.addEventListener("keydown", onKey);
    return () => {
      quietly(() => kit.unsubscribeClick(onClick));
      window.removeEventListener("keydown", onKey);
    };
  }, [panelId, instanceId, ahead, chartRef, barsRef, chartVersion]);

  if (instanceId === null) return null;
  return <ChartNotice tone="neutral">Klicke auf die Kerze, ab der der VWAP rechnen soll · Esc = abbrechen</ChartNotice>;
}
