import type { ChartOverlayProps } from "../../chart/contract";
import styles from "../../chart/view/ChartLegend.module.css";
import { useT } from "../../texts";
import { footprintTradeSource } from "./trade-source";

/** Says that the footprint shows spot trades, if the candles are those of the futures market. */
export function FootprintLegend({ dataSource, marketType, symbol }: ChartOverlayProps) {
  const t = useT();
  if (marketType !== "usdt-futures" || !dataSource || !footprintTradeSource(dataSource, symbol)) return null;
  return (
    <span className={styles.chip} data-tooltip={t("orderflow.footprintSpot")}>
      {`Footprint · ${t("orderflow.marketSpot")}`}
    </span>
  );
}
