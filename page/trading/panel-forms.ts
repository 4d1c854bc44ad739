import { onOtherAccount } from "../state/accounts/identity";
import { createStore, type Store } from "../state/storage/create-store";
import { forgetWithPanel } from "../state/trade-route/forget-panel";
import { accountInTicket } from "../state/trade-route/open-tickets";

type Forms<Form> = { byPanel: ReadonlyMap<string, Form> };

export interface PanelForms<Form> {
  store: Store<Forms<Form>>;
  /** Returns the panel's form. The component renders again on every change of the form. */
  useForm(panelId: string): Form;
  formOf(panelId: string): Form;
  change(panelId: string, patch: Partial<Form>): void;
}

/**
 * Creates a store for what the user enters in each trade panel. The form is kept until the panel is closed or the page
 * ends. A panel's view is removed whenever its tab is hidden or its account is checked again. If the form were lost
 * then, the size would fall back to its start value, and the next order would be sent with that value.
 *
 * `left` returns what stays of the form when another account signs in on the connection that the panel uses. A size
 * that suits one account can be far too large for another.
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
