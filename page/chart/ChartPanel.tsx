import { useState } from "react";
import { useT } from "../texts";
import { Spinner } from "../ui";
import styles from "./ChartPanel.module.css";
import { ChartNoticeContext } from "./notice-context";
import { OVERLAY_SLOTS } from "./overlay-slots";
import { useChartPanel } from "./panel/use-chart-panel";
import { ChartPriceLines } from "./price-lines/ChartPriceLines";
import { ChartHeader } from "./view/ChartHeader";
import { ChartLegend } from "./view/ChartLegend";
import { ChartOverlaySlot } from "./view/ChartOverlaySlot";
import { DrawingHint } from "./view/DrawingHint";
import { SourceNotice } from "./view/SourceNotice";

interface Props {
  panelId?: string;
  symbol?: string;
  timeframe?: string;
  setTitle?: (title: string) => void;
}

/** A chart of one symbol, with everything that the terminal draws on it. */
export function ChartPanel({ panelId = "chart-main", symbol = "XAUUSD", timeframe = "H1", setTitle }: Props) {
  const t = useT();
  const chart = useChartPanel({ panelId, symbol, timeframe, setTitle });
  const [notices, setNotices] = useState<HTMLElement | null>(null);
  const { overlay } = chart;
  return (
    <section className={styles.panel} data-tour={panelId === "chart-main" ? "chart" : undefined}>
      <ChartHeader chart={chart} />
      <div className={styles.area}>
        {/* By the attribute the journal finds the chart of a symbol. */}
        <div ref={overlay.containerRef} className={styles.chart} data-tagebuch-symbol={overlay.symbol} />
        <ChartNoticeContext value={notices}>
          {OVERLAY_SLOTS.map((slot) =>
            slot === "priceLines" ? (
              <ChartPriceLines key={slot} overlay={overlay} group={chart.group} refitPriceAxis={chart.refitPriceAxis} />
            ) : (
              <ChartOverlaySlot key={slot} slot={slot} chart={overlay} />
            ),
          )}
          <SourceNotice chart={chart} />
        </ChartNoticeContext>
        <div className={styles.corner}>
          {chart.loadingOlder && (
            <div className={styles.badge} role="status">
              <Spinner /> {t("chart.loadingOlder")}
            </div>
          )}
          <DrawingHint />
        </div>
        <div ref={setNotices} className={styles.notices} />
      </div>
      <ChartLegend panelId={panelId} />
    </section>
  );
}
