import { useEffect } from "react";
import { FootprintStore } from "../analytics/footprint/footprint-store";
import { OrderFlowExplainer } from "../analytics/source/OrderFlowExplainer";
import { ChartPanel } from "../chart/ChartPanel";
import { Panel } from "../ui";
import styles from "./FootprintPanel.module.css";
import type { PanelProps } from "./panel-props";

/** A chart that always opens with its footprint, and explains how to read the footprint. */
export function FootprintPanel({ panelId, symbol = "BTCUSD", timeframe }: PanelProps) {
  useEffect(() => FootprintStore.getState().setEnabled(panelId, true), [panelId]);
  return (
    <Panel className={styles.panel}>
      <div className={styles.chart}>
        {/* Don't pass `setTitle` on, because the chart would replace the title of the tab. */}
        <ChartPanel panelId={panelId} symbol={symbol} {...(timeframe ? { timeframe } : {})} />
      </div>
      <OrderFlowExplainer panelKind="footprint" />
    </Panel>
  );
}
