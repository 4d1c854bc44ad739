import { onOtherAccount } from "../state/accounts/identity";
import { createStore, type Store } from "../state/storage/create-store";
import { forgetWithPanel } from "../state/trade-route/forget-panel";
import { accountInTicket } from "../state/trade-route/open-tickets";

type Forms<Form> = { byPanel: ReadonlyMap<string, Form> };

export interface PanelForms<Form> {
  store: Store<Forms<Form>>;
  /** Renders with every change of the panel's form. */
  useForm(panelId: string): Form;
  formOf(panelId: string): Form;
  change(panelId: string, patch: Partial<Form>): void;
}

/**
 * What was typed into each trade panel, until it is closed or the page ends. A panel's view goes whenever its tab is hidden or its
 * account is checked anew: a size that then fell back to its start value would become the next order's.
 *
 * `left`: what holds of it for another account that is signed in where the ticket's was. What was typed for the one may be a
 * fortune of the other.
 */
export function createPanelForms<Form extends object>(start: Form, left = (form: Form) => form): PanelForms<Form> {
  const store = createStore<Forms<Form>>(() => ({ byPanel: new Map() }));
  forgetWithPanel((panelId) =>
    store.setState(({ byPanel }) => ({ byPanel: new Map([...byPanel].filter(([id]) => id !== panelId)) })),
  );
  onOtherAccount((connectionId) =>
    store.setState(({ byPanel }) => ({
      byPanel: new Map(
        [...byPanel].map(([id, form]) => [id, accountInTicket(id) === connectionId ? left(form) : form]),
      ),
    })),
  );
  const formOf = (panelId: string) => store.getState().byPanel.get(panelId) ?? start;
  return {
    store,
    useForm: (panelId) => store(({ byPanel }) => byPanel.get(panelId) ?? start),
    formOf,
    change: (panelId, patch) =>
      store.setState(({ byPanel }) => ({ byPanel: new Map(byPanel).set(panelId, { ...formOf(panelId), ...patch }) })),
  };
}
