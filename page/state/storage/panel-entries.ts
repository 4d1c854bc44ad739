import type { StoreApi } from "zustand";
import { isRecord } from "../../../src/page-api/is-record";
import { createPersistedStore, type PersistedStore, repairEntries } from "./create-store";
import type { StoreKey } from "./kept";

/** What each chart panel has of an overlay, which it switches on and off. */
interface Entries<T> {
  byPanel: Record<string, T>;
  toggle(panelId: string): void;
}

/** A store of one overlay's settings for each chart panel. A stored entry of any kind is built anew field by field. */
export function createPanelStore<T extends { enabled: boolean }, A extends object>(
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
    (set: StoreApi<Entries<T>>["setState"]) => {
      const change = (panelId: string, patch: (entry: Readonly<T>) => object) =>
        set(({ byPanel }) => {
          const entry = byPanel[panelId] ?? defaults;
          return { byPanel: { ...byPanel, [panelId]: { ...entry, ...patch(entry) } } };
        });
      const toggle = (panelId: string) => change(panelId, ({ enabled }) => ({ enabled: !enabled }));
      return { byPanel: {}, toggle, ...actions(change) };
    },
  );
}

/** A store of one overlay without any. */
export function createSwitchStore(key: StoreKey): PersistedStore<Entries<boolean>> {
  return createPersistedStore<Entries<boolean>>(
    { key, merge: (stored, initial) => ({ ...initial, byPanel: repairEntries(stored, "byPanel", Boolean) }) },
    (set) => ({
      byPanel: {},
      toggle: (panelId) => set(({ byPanel }) => ({ byPanel: { ...byPanel, [panelId]: !byPanel[panelId] } })),
    }),
  );
}
