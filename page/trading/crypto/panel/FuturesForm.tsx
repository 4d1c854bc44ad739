import { useT } from "../../../texts";
import { Segmented } from "../../../ui";
import ticket from "../../Ticket.module.css";
import { Warning } from "../../Warning";
import { AmountFields } from "./AmountFields";
import { CloseList } from "./CloseList";
import styles from "./CryptoPanel.module.css";
import { ExistingPositions, FuturesAccount } from "./FuturesAccount";
import { Holdings } from "./Holdings";
import { LeverageFields, MarginModeRow } from "./LeverageFields";
import { MakerBox } from "./MakerBox";
import { MarketLine } from "./MarketLine";
import { OrderTypeChoice } from "./OrderTypeChoice";
import type { DeskNow } from "./order-desk";
import type { FormProps } from "./SpotForm";
import { TpslSwitchRow } from "./TpslSwitchRow";
import type { MakerRunOfPanel } from "./use-maker-run";

interface FuturesFormProps extends FormProps {
  desk: DeskNow;
  runs: MakerRunOfPanel;
}

export function FuturesForm({ source, desk, runs, onChange }: FuturesFormProps) {
  const t = useT();
  const { form, pair } = source;
  return (
    <>
      <MarketLine source={source} />
      <div className={styles.brief} data-tooltip={t("cryptoTrade.futuresNotice")}>
        <Warning text={t("cryptoTrade.futuresNotice")} />
      </div>
      {source.account && <FuturesAccount source={source} />}
      <Segmented
        fill
        label={`${t("cryptoTrade.actionOpen")} / ${t("cryptoTrade.actionClose")}`}
        value={form.action}
        onChange={(action) => onChange({ action })}
        options={[
          { value: "open", label: t("cryptoTrade.actionOpen") },
          { value: "close", label: t("cryptoTrade.actionClose") },
        ]}
      />
      {form.action === "close" ? (
        <CloseList source={source} desk={desk} runs={runs} onChange={onChange} />
      ) : (
        <>
          <ExistingPositions source={source} />
          <div className={ticket.halves}>
            <Segmented
              fill
              label={t("trade.sltp.direction")}
              value={form.side}
              onChange={(side) => onChange({ side })}
              options={[
                { value: "long", label: t("trade.sltp.long") },
                { value: "short", label: t("trade.sltp.short") },
              ]}
            />
            <OrderTypeChoice form={form} onChange={onChange} />
          </div>
          <Holdings source={source} />
          <MakerBox isMarket={form.orderType === "market"} runs={runs} />
          <AmountFields source={source} onChange={onChange} />
          <LeverageFields source={source} desk={desk} onChange={onChange} />
          {source.account && <MarginModeRow source={source} desk={desk} />}
          <TpslSwitchRow pair={pair} />
        </>
      )}
    </>
  );
}
