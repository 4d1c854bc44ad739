import { createStore } from "../storage/create-store";

/** The ids of all panels that the user has used. The panel that was used last is at the end. */
const UsedPanelsStore = createStore<{ ids: readonly string[] }>(() => ({ ids: [] }));

export const notePanelUsed = (panelId: string): void =>
  UsedPanelsStore.setState((state) =>
    state.ids.at(-1) === panelId ? state : { ids: [...state.ids.filter((id) => id !== panelId), panelId] },
  );

export const forgetPanelUse = (panelId: string): void =>
  UsedPanelsStore.setState(({ ids }) => ({ ids: ids.filter((id) => id !== panelId) }));

/** Returns the one of `panels` that the user used last. If none of `panels` was used yet, returns the first one. */
export const useLastUsed = (panels: readonly string[]): string | null =>
  UsedPanelsStore(({ ids }) => ids.findLast((id) => panels.includes(id))) ?? panels[0] ?? null;
