import { powerOfTenth } from "../../../state/numbers";
import { useT } from "../../../texts";
import { Button, formatMoney, formatPrice, NumberField, Segmented, typedText } from "../../../ui";
import ticket from "../../Ticket.module.css";
import { formatDecimal } from "../decimal-text";
import { accountOf } from "../sending/exchange-commands";
import { OrderSizeUnitStore } from "../size-units";
import { amountRules } from "../typed-amount";
import { AmountMeaning } from "./AmountMeaning";
import styles from "./CryptoPanel.module.css";
import { availableOf, baseCoinOf, isSpotMarketBuy, limitRules } from "./crypto-ticket";
import type { FormProps } from "./form-props";
import { type CryptoSource, useTicket } from "./order-desk";
import { SmallestOrder } from "./SmallestOrder";

/** The fields for the amount, its unit and the limit price. */
export function AmountFields({ source, onChange }: FormProps) {
  const t = useT();
  const { exchange, market, unit, form, rule } = source;
  const coin = baseCoinOf(source);
  const label =
    unit === "coin"
      ? t("cryptoTrade.amountBase", { coin })
      : t(market === "futures" ? "cryptoTrade.amountMarginUsdt" : "cryptoTrade.amountUsdt");
  return (
    <>
      <div className={ticket.fields}>
        <div className={styles.line}>
          <span className={ticket.label}>{label}</span>
          <Balance source={source} onPick={(amount) => onChange({ amount })} />
        </div>
        <div className={styles.amount}>
          <Segmented
            label={label}
            value={unit}
            onChange={(next) => OrderSizeUnitStore.getState().setUnit(accountOf(exchange), next)}
            options={[
              { value: "usd", label: "USD" },
              { value: "coin", label: coin },
            ]}
          />
          <NumberField
            hideLabel
            {...amountRules(unit)}
            label={label}
            value={form.amount}
            onChange={(typed) => onChange({ amount: typedText(typed) })}
            min={0}
            step={unit === "usd" ? 10 : powerOfTenth(Math.min(rule?.quantityPrecision ?? 3, 3))}
          />
        </div>
      </div>
      {form.orderType === "limit" && <LimitPrice source={source} onChange={onChange} />}
      <div className={styles.below}>
        <AmountMeaning source={source}>{rule && <SmallestOrder source={source} rule={rule} />}</AmountMeaning>
      </div>
    </>
  );
}

function LimitPrice({ source, onChange }: FormProps) {
  const t = useT();
  const now = useTicket(source);
  const { form, mid, rule } = now;
  return (
    <div className={ticket.row}>
      <span className={ticket.label} data-cut>
        {t("cryptoTrade.limitPrice")}
      </span>
      <NumberField
        hideLabel
        {...limitRules(mid)}
        className={ticket.price}
        label={t("cryptoTrade.limitPrice")}
        placeholder={mid === null ? "" : formatPrice(mid, rule?.pricePrecision)}
        value={form.limitPrice}
        onChange={(next) => onChange({ limitPrice: typedText(next) })}
        min={0}
        step={powerOfTenth(rule?.pricePrecision ?? 2)}
      />
    </div>
  );
}

/** A button that puts the whole available balance into the amount field. */
function Balance({ source, onPick }: { source: CryptoSource; onPick: (amount: string) => void }) {
  const t = useT();
  const { market, unit, form, positions, rule } = source;
  const isSale = market === "spot" && form.spotSide === "sell" && unit === "coin";
  const isPurchase = isSpotMarketBuy(source) && unit === "usd";
  const coin = isSale ? baseCoinOf(source) : "USDT";
  const amount = formatDecimal(availableOf(positions, coin), isSale ? (rule?.quantityPrecision ?? 8) : 2);
  if (!(isSale || isPurchase) || amount === null) return null;
  return (
    <Button size="small" variant="ghost" title={t("cryptoTrade.useBalance")} onClick={() => onPick(amount)}>
      {t("cryptoTrade.balance")} {isSale ? amount : formatMoney(Number(amount))} {coin}
    </Button>
  );
}
