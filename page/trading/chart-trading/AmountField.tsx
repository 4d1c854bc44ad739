import { useT } from "../../texts";
import { NumberField, numberText, Select } from "../../ui";
import styles from "./AmountField.module.css";
import type { TypedAmount } from "./use-amount";

/** One amount for all orders of the chart. */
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
        min={0}
        value={text}
        onChange={(typed) => setText(numberText(typed))}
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
