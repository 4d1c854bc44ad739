import { createStore, type Store } from "../state/storage/create-store";
import { forgetWithPanel } from "../state/trade-route/forget-panel";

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
 */
export function createPanelForms<Form extends object>(start: Form): PanelForms<Form> {
  const store = createStore<Forms<Form>>(() => ({ byPanel: new Map() }));
  forgetWithPanel((panelId) =>
    store.setState(({ byPanel }) => ({ byPanel: new Map([...byPanel].filter(([id]) => id !== panelId)) })),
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
