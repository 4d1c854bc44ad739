import { useEffect } from "react";
import { aheadOfNames, utcOfBarTime } from "../../chart/bar-time";
import type { ChartOverlayProps } from "../../chart/contract";
import { quietly } from "../../chart/kit";
import { useBarsAhead } from "../../chart/use-bars-ahead";
import { ChartNotice } from "../../controls/ChartNotice";
import { IndicatorStore, useIndicators } from "../indicator-store";
import { VwapAnchorPickStore } from "../vwap-anchor-pick";

/** Asks the user to click the candle at which a VWAP starts. */
export function VwapAnchorPick(chart: ChartOverlayProps) {
  const { panelId, timeframe, chartRef, barsRef, chartVersion } = chart;
  const ahead = aheadOfNames(useBarsAhead(chart), timeframe);
  const wanted = VwapAnchorPickStore(({ aktiv }) => (aktiv?.panelId === panelId ? aktiv.instanceId : null));
  // Find the indicator again on each render, because the user can remove it before clicking a candle.
  const instanceId = useIndicators(panelId).find(({ id }) => id === wanted)?.id ?? null;
  // A new `chartVersion` means a new chart, so subscribe again.
  useEffect(() => {
    const kit = chartRef.current;
    if (!kit || instanceId === null) return;
    const { beenden } = VwapAnchorPickStore.getState();
    const onClick = ({ time }: { time?: unknown }) => {
      const newest = barsRef.current.at(-1);
      // Ignore clicks to the right of the newest candle, because a VWAP can't start in the future.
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
