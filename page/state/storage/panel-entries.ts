import type { StoreApi } from "zustand";
import { isRecord } from "../../../src/page-api/is-record";
import { createPersistedStore, type PersistedStore, repairEntries } from "./create-store";
import type { StoreKey } from "./kept";

interface Entries<T> {
  byPanel: Record<string, T>;
}

/** A store of one overlay's settings for each chart panel. A stored entry of any kind is built anew field by field. */
export function createPanelStore<T extends object, A extends object>(
  key: StoreKey,
  defaults: Readonly<T>,
  repair: (stored: Record<string, unknown>) => T,
  actions: (change: (panelId: string, patch: (entry: Readonly<T>) => Partial<T>) => void) => A,
): PersistedStore<Entries<T> & A> {
  return createPersistedStore<Entries<T> & A>(
    {
      key,
      merge: (stored, initial) => ({
        ...initial,
        byPanel: repairEntries(stored, "byPanel", (entry) => repair(isRecord(entry) ? entry : {})),
      }),
    },
    (set: StoreApi<Entries<T>>["setState"]) => ({
      byPanel: {},
      ...actions((panelId, patch) =>
        set(({ byPanel }) => {
          const entry = byPanel[panelId] ?? defaults;
          return { byPanel: { ...byPanel, [panelId]: { ...entry, ...patch(entry) } } };
        }),
      ),
    }),
  );
}

interface Switches extends Entries<boolean> {
  toggle(panelId: string): void;
}

/** A store of one overlay that each chart panel switches on and off. */
export function createSwitchStore(key: StoreKey): PersistedStore<Switches> {
  return createPersistedStore<Switches>(
    { key, merge: (stored, initial) => ({ ...initial, byPanel: repairEntries(stored, "byPanel", Boolean) }) },
    (set) => ({
      byPanel: {},
      toggle: (panelId) => set(({ byPanel }) => ({ byPanel: { ...byPanel, [panelId]: !byPanel[panelId] } })),
    }),
  );
}
