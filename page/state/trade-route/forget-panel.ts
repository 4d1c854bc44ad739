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

/** For all that an order is made of, as its account and size. What a panel shows, and how, is there for the next one. */
export const forgetWithPanel = (forget: Forget): void => void forgetters.add(forget);

/**
 * To be called when the user closes a panel, and never when it is hidden or another arrangement takes its place: that
 * changes nothing but the screen.
 */
export function forgetPanel(panelId: string): void {
  for (const forget of forgetters) forget(panelId);
}
