import type { StoreApi } from "zustand";
import { isRecord } from "../../../src/page-api/is-record";
import { createPersistedStore, type PersistedStore, repairEntries } from "./create-store";
import type { StoreKey } from "./kept";

/** The settings of one chart overlay, by panel. `toggle` switches the overlay on or off in a panel. */
interface Entries<T> {
  byPanel: Record<string, T>;
  toggle(panelId: string): void;
}

/** Creates a store for an overlay's settings in each chart panel. `repair` builds valid settings from any entry. */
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

/** Creates a store for an overlay without settings, which is only on or off in each chart panel. */
export function createSwitchStore(key: StoreKey): PersistedStore<Entries<boolean>> {
  return createPersistedStore<Entries<boolean>>(
    { key, merge: (stored, initial) => ({ ...initial, byPanel: repairEntries(stored, "byPanel", Boolean) }) },
    (set) => ({
      byPanel: {},
      toggle: (panelId) => set(({ byPanel }) => ({ byPanel: { ...byPanel, [panelId]: !byPanel[panelId] } })),
    }),
  );
}
