import { useEffect } from "react";
import { FootprintStore } from "../analytics/footprint/footprint-store";
import { OrderFlowExplainer } from "../analytics/source/OrderFlowExplainer";
import { ChartPanel } from "../chart/ChartPanel";
import { Panel } from "../ui";
import styles from "./FootprintPanel.module.css";
import type { PanelProps } from "./panel-props";

/** A chart that always begins with its footprint, and says how to read it. */
export function FootprintPanel({ panelId, symbol = "BTCUSD", timeframe }: PanelProps) {
  useEffect(() => FootprintStore.getState().setEnabled(panelId, true), [panelId]);
  return (
    <Panel className={styles.panel}>
      <div className={styles.chart}>
        {/* It keeps its own title: a chart would name the tab after itself. */}
        <ChartPanel panelId={panelId} symbol={symbol} {...(timeframe ? { timeframe } : {})} />
      </div>
      <OrderFlowExplainer panelKind="footprint" />
    </Panel>
  );
}
