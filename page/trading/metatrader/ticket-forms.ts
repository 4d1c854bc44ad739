import { createStore } from "../../state/storage/create-store";
import { TICKET_START, type TicketForm } from "./order-ticket";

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
