import type { ChartSourceState } from "../../feeds/chart-data/types";
import { useAccountName, useNameOfAccount } from "../../state/accounts/account-name";
import { TradeSourceStore } from "../../state/trade-route/trade-source-store";
import { useT } from "../../texts";
import { Checkbox, Select } from "../../ui";
import styles from "./ChartSourceControls.module.css";
import { useViewSources } from "./view-sources";

type SourceFields = "viewConnectionId" | "hasOverride" | "tradeHere" | "viewSourceTradeable";

interface Props extends Pick<ChartSourceState, SourceFields> {
  panelId: string;
  symbol: string;
}

/** Lets the user choose the account whose prices the chart shows, and whether the chart's orders go there too. */
export function ChartViewSourceSelect(props: Props) {
  const { panelId, symbol, viewConnectionId, hasOverride, tradeHere, viewSourceTradeable } = props;
  const t = useT();
  const nameOf = useAccountName();
  const chosenName = useNameOfAccount(viewConnectionId, "");
  const sources = useViewSources(symbol);
  if (sources.length === 0) return null;
  const { setViewSourceOverride, setTradeHere } = TradeSourceStore.getState();
  return (
    <div className={styles.controls}>
      <Select
        layout="inline"
        label={t("chartSource.viewFrom")}
        title={t("chartSource.viewFromTitle")}
        value={hasOverride ? viewConnectionId : ""}
        // While the chosen account is disconnected, it isn't one of the options.
        placeholder={chosenName}
        onChange={(id) => setViewSourceOverride(panelId, id || null)}
        options={[
          { value: "", label: t("chartSource.auto") },
          ...sources.map((account) => ({
            value: account.id,
            label: nameOf(account) + (account.enabled === false ? ` · ${t("chartSource.viewOnly")}` : ""),
          })),
        ]}
      />
      <Checkbox
        label={t("chartSource.tradeHere")}
        title={t(viewSourceTradeable ? "chartSource.tradeHereTitle" : "chartSource.viewOnlyTooltip")}
        checked={tradeHere && viewSourceTradeable}
        disabled={!viewSourceTradeable}
        onChange={(here) => setTradeHere(panelId, here)}
      />
    </div>
  );
}
