import { useState } from "react";
import { ChartNoticeContext } from "../controls/chart-notice-context";
import { LazyDialog } from "../controls/LazyDialog";
import { TradeSourceStore } from "../state/trade-route/trade-source-store";
import { useT } from "../texts";
import { Spinner } from "../ui";
import styles from "./ChartPanel.module.css";
import type { ChartPanelModel } from "./contract";
import { useChartOverlays } from "./overlays";
import { useChartPanel } from "./panel/use-chart-panel";
import { ChartHeader } from "./view/ChartHeader";
import { ChartLegend } from "./view/ChartLegend";
import { ChartSlots } from "./view/ChartSlots";
import { DrawingHint } from "./view/DrawingHint";
import { SourceNotice } from "./view/SourceNotice";

interface Props {
  panelId?: string;
  symbol?: string;
  timeframe?: string;
  setTitle?: (title: string) => void;
}

/** A panel with the chart of one symbol, and with all overlays and dialogs that are registered for charts. */
export function ChartPanel({ panelId = "chart-main", symbol = "XAUUSD", timeframe = "H1", setTitle }: Props) {
  const t = useT();
  const chart = useChartPanel({ panelId, symbol, timeframe, setTitle });
  const [notices, setNotices] = useState<HTMLElement | null>(null);
  const { overlay } = chart;
  return (
    <section
      className={styles.panel}
      onPointerDownCapture={() => TradeSourceStore.getState().markActiveTradePanel(panelId)}
      data-tour={panelId === "chart-main" ? "chart" : undefined}
    >
      <ChartHeader chart={chart} />
      <div className={styles.area}>
        {/* The journal uses this attribute to find the charts of a symbol for its screenshots. */}
        <div ref={overlay.containerRef} className={styles.chart} data-tagebuch-symbol={overlay.symbol} />
        <ChartNoticeContext value={notices}>
          <ChartSlots place="surface" chart={overlay} />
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
      <ChartLegend chart={overlay} />
      <ChartDialogs chart={chart} />
    </section>
  );
}

function ChartDialogs({ chart: { overlay, openDialogs, closeDialog } }: { chart: ChartPanelModel }) {
  return useChartOverlays().dialogs?.map(({ id, load }) => {
    const request = openDialogs[id];
    const dialog = { ...overlay, open: Boolean(request), subject: request?.subject, onClose: () => closeDialog(id) };
    return <LazyDialog key={id} load={load} dialog={dialog} />;
  });
}
