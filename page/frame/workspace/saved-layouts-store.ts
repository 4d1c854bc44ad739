import { isRecord } from "../../../src/page-api/is-record";
import { createPersistedStore } from "../../state/storage/create-store";
import type { LinkGroup } from "../../state/types";
import { worldTime } from "../../state/when";
import type { WorkspaceConfig } from "../../state/workspace/layout-presets";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";

export interface SymbolSnapshot {
  groupSymbols: Partial<Record<LinkGroup, string>>;
  groupTimeframes: Partial<Record<LinkGroup, string>>;
  panelGroups: Record<string, LinkGroup>;
  /** What panels show by themselves. Layouts of earlier versions don't tell. */
  panelTimeframes?: Record<string, string>;
  panelSymbols?: Record<string, string>;
}

/** What the panels show now, to be saved with their arrangement. */
export function symbolSnapshot(withSymbols: boolean): SymbolSnapshot {
  const { groupSymbols, groupTimeframes, panelGroups, panelTimeframes, panelSymbols } = SymbolGroupStore.getState();
  const symbols = withSymbols ? { groupSymbols, panelSymbols } : { groupSymbols: {} };
  return { ...symbols, groupTimeframes, panelGroups, panelTimeframes };
}

/** Of the arrangement that another one took the place of last. */
export const FORMER_ID = "former";

/** A named copy of the dock layout. It stays on this machine. */
export interface SavedLayout {
  id: string;
  name: string;
  createdAt: number;
  dockModel: unknown;
  includesSymbols: boolean;
  symbolSnapshot: SymbolSnapshot;
  /** Of a former arrangement: all of it, dock and windows. */
  config?: WorkspaceConfig;
}

interface SavedLayoutsState {
  /** Oldest first. */
  layouts: SavedLayout[];
  /** Answers the new id, or null when there was no room to store it. */
  save(layout: Omit<SavedLayout, "id" | "createdAt">): string | null;
  keepFormer(layout: Omit<SavedLayout, "id" | "createdAt">): void;
  /** A former arrangement that was given a name is the user's own from then on. */
  rename(id: string, name: string): void;
  remove(id: string): void;
  get(id: string): SavedLayout | undefined;
}

let savedInThisRun = 0;
const newId = () => `lyt-${worldTime()}-${++savedInThisRun}`;

export const SavedLayoutsStore = createPersistedStore<SavedLayoutsState>(
  {
    key: "brantel-saved-layouts-v1",
    merge: (stored, initial) => {
      const layouts = isRecord(stored) && Array.isArray(stored.layouts) ? stored.layouts : [];
      return { ...initial, layouts: layouts.filter(isSavedLayout) };
    },
  },
  (set, get) => ({
    layouts: [],
    save: (layout) => {
      const id = newId();
      set(({ layouts }) => ({ layouts: [...layouts, { ...layout, id, createdAt: worldTime() }] }));
      if (SavedLayoutsStore.isStored()) return id;
      get().remove(id);
      return null;
    },
    keepFormer: (layout) =>
      set(({ layouts }) => ({
        layouts: [
          ...layouts.filter(({ id }) => id !== FORMER_ID),
          { ...layout, id: FORMER_ID, createdAt: worldTime() },
        ],
      })),
    rename: (id, name) => {
      const named = { name, id: id === FORMER_ID ? newId() : id };
      set(({ layouts }) => ({
        layouts: layouts.map((layout) => (layout.id === id ? { ...layout, ...named } : layout)),
      }));
    },
    remove: (id) => set(({ layouts }) => ({ layouts: layouts.filter((layout) => layout.id !== id) })),
    get: (id) => get().layouts.find((layout) => layout.id === id),
  }),
);

function isSavedLayout(entry: unknown): entry is SavedLayout {
  return isRecord(entry) && typeof entry.id === "string" && typeof entry.name === "string";
}
