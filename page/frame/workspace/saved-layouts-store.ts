import { isRecord } from "../../../src/page-api/is-record";
import { createPersistedStore } from "../../state/storage/create-store";
import type { LinkGroup } from "../../state/types";

export interface SymbolSnapshot {
  groupSymbols: Partial<Record<LinkGroup, string>>;
  groupTimeframes: Partial<Record<LinkGroup, string>>;
  panelGroups: Record<string, LinkGroup>;
  /** What panels show by themselves. Layouts of earlier versions don't tell. */
  panelTimeframes?: Record<string, string>;
  panelSymbols?: Record<string, string>;
}

/** A named copy of the dock layout. It stays on this machine. */
export interface SavedLayout {
  id: string;
  name: string;
  createdAt: number;
  dockModel: unknown;
  includesSymbols: boolean;
  symbolSnapshot: SymbolSnapshot;
}

interface SavedLayoutsState {
  /** Oldest first. */
  layouts: SavedLayout[];
  /** Answers the new id, or null when there was no room to store it. */
  save(layout: Omit<SavedLayout, "id" | "createdAt">): string | null;
  rename(id: string, name: string): void;
  remove(id: string): void;
  get(id: string): SavedLayout | undefined;
}

let savedInThisRun = 0;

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
      savedInThisRun += 1;
      const createdAt = Date.now();
      const id = `lyt-${createdAt}-${savedInThisRun}`;
      set(({ layouts }) => ({ layouts: [...layouts, { ...layout, id, createdAt }] }));
      if (SavedLayoutsStore.isStored()) return id;
      get().remove(id);
      return null;
    },
    rename: (id, name) =>
      set(({ layouts }) => ({ layouts: layouts.map((layout) => (layout.id === id ? { ...layout, name } : layout)) })),
    remove: (id) => set(({ layouts }) => ({ layouts: layouts.filter((layout) => layout.id !== id) })),
    get: (id) => get().layouts.find((layout) => layout.id === id),
  }),
);

function isSavedLayout(entry: unknown): entry is SavedLayout {
  return isRecord(entry) && typeof entry.id === "string" && typeof entry.name === "string";
}
