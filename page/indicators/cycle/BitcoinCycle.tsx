import { useMemo } from "react";
import { aheadOfNames } from "../../chart/bar-time";
import type { ChartOverlayProps } from "../../chart/contract";
import { useSeriesLayer } from "../../chart/series-layer";
import { useBarsAhead } from "../../chart/use-bars-ahead";
import styles from "../../chart/view/ChartLegend.module.css";
import { ChartNotice } from "../../controls/ChartNotice";
import { useT } from "../../texts";
import { Cut } from "../../ui";
import { useServerData } from "../overlays/use-server-data";
import { cycleChannelParams, cycleMarkers, cycleSummaryLines, isBitcoin } from "./cycle";
import { CYCLE_PATH, readCycle } from "./cycle-data";
import { createCycleLayer, type ShownCycle } from "./cycle-layer";

const POLL_MS = 30 * 60_000;

/** Shows halvings, US elections, all-time highs and the long-term growth channel on a Bitcoin chart. */
export function BitcoinCycle(chart: ChartOverlayProps) {
  const t = useT();
  const { symbol, barsRef } = chart;
  const { background } = chart.look.design;
  const ahead = aheadOfNames(useBarsAhead(chart), chart.timeframe);
  const isShown = isBitcoin(symbol);
  const answer = useServerData(CYCLE_PATH, POLL_MS, readCycle);
  const data = answer.state === "known" && isShown ? answer.data : null;
  const shown = useMemo<ShownCycle | null>(
    () => data && { ...cycleMarkers(data, t), kanal: cycleChannelParams(data), bars: barsRef, background, ahead },
    [data, t, barsRef, background, ahead],
  );
  useSeriesLayer(chart, createCycleLayer, shown);

  if (!isShown) return <ChartNotice tone="neutral">{t("zyklus.nurBtc")}</ChartNotice>;
  if (answer.state === "failed") return <ChartNotice tone="neutral">{t("zyklus.unavailable")}</ChartNotice>;
  return null;
}

/** A short summary below the chart. On the chart, this permanent text would cover the newest candles. */
export function CycleSummary({ symbol }: ChartOverlayProps) {
  const t = useT();
  const answer = useServerData(CYCLE_PATH, POLL_MS, readCycle);
  const isKnown = answer.state === "known" && isBitcoin(symbol);
  const summary = isKnown ? cycleSummaryLines(answer.data, t) : [];
  if (summary.length === 0) return null;
  return (
    <div className={styles.text} role="status" aria-label={t("zyklus.klarErklaerung")}>
      <Cut>
        <b>{t("zyklus.klarTitel")}:</b> {summary.join(" · ")}
      </Cut>
    </div>
  );
}
