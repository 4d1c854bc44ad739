import { createStore } from "../../state/storage/create-store";
import type { TradeDirection } from "./trade-lines-store";

export type RiskAmountUnit = "percent" | "currency";

/** What the user typed, as texts. */
export interface TicketForm {
  lot: string;
  riskPercent: string;
  riskAmount: string;
  riskUnit: RiskAmountUnit;
  rr: string;
  direction: TradeDirection;
}

export const TICKET_START: TicketForm = {
  lot: "0.10",
  riskPercent: "1.0",
  riskAmount: "50",
  riskUnit: "percent",
  rr: "2",
  direction: "long",
};

/**
 * What was typed into each trade panel, for the life of the page. A panel's view goes whenever its tab is hidden or its
 * account is checked anew: a risk that then fell back to its start value would size the next order.
 */
export const TicketFormsStore = createStore<{ byPanel: ReadonlyMap<string, TicketForm> }>(() => ({
  byPanel: new Map(),
}));

export const useTicketForm = (panelId: string): TicketForm =>
  TicketFormsStore(({ byPanel }) => byPanel.get(panelId) ?? TICKET_START);

export function changeTicketForm(panelId: string, patch: Partial<TicketForm>): void {
  const { byPanel } = TicketFormsStore.getState();
  const form = { ...(byPanel.get(panelId) ?? TICKET_START), ...patch };
  TicketFormsStore.setState({ byPanel: new Map(byPanel).set(panelId, form) });
}
