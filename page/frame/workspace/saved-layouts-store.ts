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
  /**
   * The timeframes and symbols that were chosen for single panels, not for a link group. Layouts of earlier versions
   * don't contain them.
   */
  panelTimeframes?: Record<string, string>;
  panelSymbols?: Record<string, string>;
}

/**
 * Returns the timeframes and link groups of all panels, and their symbols if `withSymbols` is true. The result is saved
 * together with a layout.
 */
export function symbolSnapshot(withSymbols: boolean): SymbolSnapshot {
  const { groupSymbols, groupTimeframes, panelGroups, panelTimeframes, panelSymbols } = SymbolGroupStore.getState();
  const symbols = withSymbols ? { groupSymbols, panelSymbols } : { groupSymbols: {} };
  return { ...symbols, groupTimeframes, panelGroups, panelTimeframes };
}

/**
 * The id of the layout that is stored automatically: the last one that the user had arranged by hand before another
 * layout replaced it.
 */
export const FORMER_ID = "former";

/** A saved dock layout. It is stored on this computer only. */
export interface SavedLayout {
  id: string;
  name: string;
  createdAt: number;
  dockModel: unknown;
  includesSymbols: boolean;
  symbolSnapshot: SymbolSnapshot;
  /** The whole workspace, with dock and windows. Only layouts that were stored automatically have this field. */
  config?: WorkspaceConfig;
}

interface SavedLayoutsState {
  /** The oldest layout comes first. */
  layouts: SavedLayout[];
  /** Returns the id of the new layout, or null if there wasn't enough storage. */
  save(layout: Omit<SavedLayout, "id" | "createdAt">): string | null;
  keepFormer(layout: Omit<SavedLayout, "id" | "createdAt">): void;
  /**
   * Renames a layout. An automatically stored layout also gets a new id, so that the next automatic save doesn't
   * overwrite it.
   */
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
