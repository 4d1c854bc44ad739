import { useT } from "../../texts";
import { NumberField, Select, typedText } from "../../ui";
import { amountRules } from "../crypto/typed-amount";
import styles from "./AmountField.module.css";
import type { TypedAmount } from "./use-amount";

/** The field for the amount. Quick trades and new orders on the chart use the same amount. */
export function AmountField({ amount: { unit, setUnit, text, setText } }: { amount: TypedAmount }) {
  const t = useT();
  const name = t(unit === "usd" ? "chartOrder.einsatz" : "chartOrder.menge");
  return (
    <div className={styles.amount} data-tooltip={t("chartHandel.mengeTitel")}>
      <NumberField
        label={name}
        hideLabel
        className={styles.number}
        placeholder={name}
        {...amountRules(unit)}
        value={text}
        onChange={(typed) => setText(typedText(typed))}
      />
      <Select
        label={t("chartOrder.einheitTitel")}
        hideLabel
        value={unit}
        options={[
          { value: "usd", label: "USD" },
          { value: "coin", label: t("chartOrder.coin") },
        ]}
        onChange={setUnit}
      />
    </div>
  );
}
