import { useT } from "../../../texts";
import { Segmented } from "../../../ui";
import ticket from "../../Ticket.module.css";
import { Warning } from "../../Warning";
import { AmountFields } from "./AmountFields";
import { CloseList } from "./CloseList";
import styles from "./CryptoPanel.module.css";
import { ExistingPositions, FuturesAccount } from "./FuturesAccount";
import type { FormProps } from "./form-props";
import { Holdings } from "./Holdings";
import { LeverageFields, MarginModeRow } from "./LeverageFields";
import { MakerBox } from "./MakerBox";
import { MarketLine } from "./MarketLine";
import { OrderTypeChoice } from "./OrderTypeChoice";
import type { DeskNow } from "./order-desk";
import { TpslSwitchRow } from "./TpslSwitchRow";

/**
 * The form for futures. The fields of the order are at the top, so that the user sees them without scrolling, together
 * with the order button, which is always visible below the form.
 */
export function FuturesForm({ source, desk, onChange }: FormProps & { desk: DeskNow }) {
  const t = useT();
  const { form, exchange, pair } = source;
  const notice = (
    <div className={styles.brief} data-tooltip={t("cryptoTrade.futuresNotice")}>
      <Warning text={t("cryptoTrade.futuresNotice")} />
    </div>
  );
  return (
    <>
      <MarketLine source={source} />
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
        <>
          <CloseList source={source} desk={desk} onChange={onChange} />
          {notice}
        </>
      ) : (
        <>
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
          <AmountFields source={source} onChange={onChange} />
          <MakerBox isMarket={form.orderType === "market"} exchange={exchange} pair={pair} />
          <ExistingPositions source={source} />
          {notice}
          <LeverageFields source={source} desk={desk} onChange={onChange} />
          {source.account && <MarginModeRow source={source} desk={desk} />}
          <TpslSwitchRow pair={pair} />
          <Holdings source={source} />
        </>
      )}
    </>
  );
}
