import { BrokerStore } from "../accounts/broker-store";
import { bindingKey } from "../accounts/connection-rules";
import { writeText } from "../storage/local-storage";
import { forgetTradeChoices } from "../trade-choices";
import { forgetPanelUse } from "../workspace/used-panels";
import { TradeSourceStore } from "./trade-source-store";

type Forget = (panelId: string) => void;

const forgetters = new Set<Forget>([
  forgetTradeChoices,
  forgetAccounts,
  forgetPanelUse,
  (panelId) => TradeSourceStore.getState().clearPanel(panelId),
  (panelId) => void writeText(`cryptoTrade.markt:${panelId}`, null),
]);

function forgetAccounts(panelId: string): void {
  const { bindings, clearBinding } = BrokerStore.getState();
  for (const key of Object.keys(bindings)) if (key.startsWith(bindingKey(panelId, ""))) clearBinding(key);
}

/** Registers a function that deletes a closed panel's order data. The function must not delete display settings. */
export const forgetWithPanel = (forget: Forget): void => void forgetters.add(forget);

/**
 * Call only when the user closes a panel, or opens a new one whose id another layout may have used. Hiding a panel or
 * changing the layout must not affect its order data.
 */
export function forgetPanel(panelId: string): void {
  for (const forget of forgetters) forget(panelId);
}
