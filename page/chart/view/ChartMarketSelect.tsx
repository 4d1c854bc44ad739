import type { ChartMarketResolution } from "../../feeds/chart-data/types";
import type { BitgetMarket } from "../../feeds/market-types";
import { useT } from "../../texts";
import { type Option, Select } from "../../ui";
import styles from "./ChartSourceControls.module.css";

const MARKET_NAMES: Readonly<Record<BitgetMarket, string>> = { spot: "Spot", "usdt-futures": "USDT Futures" };

interface Props {
  override: BitgetMarket | null;
  resolution: ChartMarketResolution;
  onChange: (market: BitgetMarket | null) => void;
}

/** Lets the user choose which market of the exchange the chart shows. The order tickets keep their own market. */
export function ChartMarketSelect({ override, resolution, onChange }: Props) {
  const t = useT();
  const options: Option<BitgetMarket | "auto">[] = [
    { value: "auto", label: t("chartMarket.follow") },
    { value: "spot", label: MARKET_NAMES.spot },
    { value: "usdt-futures", label: MARKET_NAMES["usdt-futures"] },
  ];
  const status =
    resolution.status === "ready"
      ? `${MARKET_NAMES[resolution.marketType]} · LAST` +
        (resolution.origin === "default" ? ` · ${t("chartMarket.default", "Standard")}` : "")
      : t("chartMarket.unavailable");
  return (
    <div className={styles.controls}>
      <Select
        layout="inline"
        label={t("chartMarket.label")}
        title={t("chartMarket.viewOnly")}
        value={override ?? "auto"}
        onChange={(choice) => onChange(choice === "auto" ? null : choice)}
        options={options}
      />
      <span className={styles.status} role="status" data-cut>
        {status}
      </span>
    </div>
  );
}
