import { createStore } from "../storage/create-store";

/** The last one at the end. */
const UsedPanelsStore = createStore<{ ids: readonly string[] }>(() => ({ ids: [] }));

export const notePanelUsed = (panelId: string): void =>
  UsedPanelsStore.setState((state) =>
    state.ids.at(-1) === panelId ? state : { ids: [...state.ids.filter((id) => id !== panelId), panelId] },
  );

export const forgetPanelUse = (panelId: string): void =>
  UsedPanelsStore.setState(({ ids }) => ({ ids: ids.filter((id) => id !== panelId) }));

/** Of several panels the one that was used last, and until then the first: never the one that happened to speak last. */
export const useLastUsed = (panels: readonly string[]): string | null =>
  UsedPanelsStore(({ ids }) => ids.findLast((id) => panels.includes(id))) ?? panels[0] ?? null;
