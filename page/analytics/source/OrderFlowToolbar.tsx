import { useT } from "../../texts";
import { Segmented, Select } from "../../ui";
import { ORDER_FLOW_EXCHANGES, ORDERFLOW_EXCHANGE_LABELS } from "./orderflow-source";
import { OrderflowStore } from "./orderflow-store";

/** The choice of exchange, market and unit, for a panel's toolbar. Each choice applies to all order-flow panels. */
export const OrderFlowToolbar = () => (
  <>
    <OrderFlowExchangeSelect />
    <OrderFlowMarketToggle />
    <OrderFlowUnitToggle />
  </>
);

function OrderFlowExchangeSelect() {
  const t = useT();
  const { sourceOverride, setSourceOverride } = OrderflowStore();
  return (
    <Select
      label={t("orderflow.exchangeLabel")}
      hideLabel
      title={t("orderflow.exchangeLabel")}
      value={sourceOverride ?? "auto"}
      onChange={(choice) => setSourceOverride(choice === "auto" ? null : choice)}
      options={[
        { value: "auto", label: t("orderflow.exchangeAuto") },
        ...ORDER_FLOW_EXCHANGES.map((value) => ({ value, label: ORDERFLOW_EXCHANGE_LABELS[value] })),
      ]}
    />
  );
}

/**
 * Lets the user choose between the spot and the futures market. If there is nothing to choose, pass the reason as
 * `off`: the control is then disabled and shows the reason in its tooltip.
 */
export function OrderFlowMarketToggle({ off }: { off?: string }) {
  const t = useT();
  const { marketType, setMarketType } = OrderflowStore();
  const hint = off ?? t("orderflow.marketToggle");
  return (
    <Segmented
      label={hint}
      value={off ? "spot" : marketType}
      disabled={off !== undefined}
      onChange={setMarketType}
      options={[
        { value: "spot", label: t("orderflow.marketSpot"), hint },
        { value: "futures", label: t("orderflow.marketFutures"), hint },
      ]}
    />
  );
}

export function OrderFlowUnitToggle({ off }: { off?: string }) {
  const t = useT();
  const { unit, setUnit } = OrderflowStore();
  const hint = off ?? t("orderflow.unitToggle");
  return (
    <Segmented
      label={hint}
      value={off ? "usd" : unit}
      disabled={off !== undefined}
      onChange={setUnit}
      options={[
        { value: "coin", label: t("orderflow.unitCoin"), hint },
        { value: "usd", label: t("orderflow.unitUsd"), hint },
      ]}
    />
  );
}
