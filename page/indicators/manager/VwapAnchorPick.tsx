import { useEffect } from "react";
import type { ChartOverlayProps } from "../../chart/contract";
import { quietly } from "../../chart/kit";
import { ChartNotice } from "../../controls/ChartNotice";
import { IndicatorStore } from "../indicator-store";
import { VwapAnchorPickStore } from "../vwap-anchor-pick";

/** Lets the user click the candle from which a VWAP counts. */
export function VwapAnchorPick({ panelId, chartRef, barsRef, chartVersion }: ChartOverlayProps) {
  const instanceId = VwapAnchorPickStore(({ aktiv }) => (aktiv?.panelId === panelId ? aktiv.instanceId : null));
  // Another version is another chart.
  useEffect(() => {
    const chart = chartRef.current;
    if (!chart || instanceId === null) return;
    const { beenden } = VwapAnchorPickStore.getState();
    const onClick = ({ time }: { time?: unknown }) => {
      const newest = barsRef.current.at(-1);
      // Behind the newest candle there are times too, but nothing to count.
      if (typeof time !== "number" || !newest || time > newest.time) return;
      IndicatorStore.getState().update(panelId, instanceId, { params: { anker: "manuell", ankerZeit: time } });
      beenden();
    };
    const onKey = ({ key }: KeyboardEvent) => key === "Escape" && beenden();
    chart.subscribeClick(onClick);
    window.addEventListener("keydown", onKey);
    return () => {
      quietly(() => chart.unsubscribeClick(onClick));
      window.removeEventListener("keydown", onKey);
    };
  }, [panelId, instanceId, chartRef, barsRef, chartVersion]);

  if (instanceId === null) return null;
  return <ChartNotice tone="neutral">Klicke auf die Kerze, ab der der VWAP rechnen soll · Esc = abbrechen</ChartNotice>;
}
