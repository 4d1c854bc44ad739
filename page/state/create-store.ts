import { create, type StoreApi, type UseBoundStore } from "zustand";
import { createJSONStorage, persist } from "zustand/middleware";

/**
 * A store of the page. Read it in a view with a selector (`useStore((s) => s.field)`), elsewhere with
 * `getState`, `setState` and `subscribe`. An updater that answers the current record itself changes nothing.
 */
export type Store<S> = UseBoundStore<StoreApi<S>>;

export type PersistedStore<S> = Store<S> & {
  /** Reads the stored record again, as at load. */
  rehydrate(): void;
  readonly storageKey: string;
};

type Init<S> = (set: StoreApi<S>["setState"], get: StoreApi<S>["getState"]) => S;

export interface PersistOptions<S> {
  /** One key per store, ending in a version suffix. */
  key: string;
  version?: number;
  /** The fields to keep; all data fields when absent. */
  stored?: (state: S) => Partial<S>;
  /** Builds the state at every load, also when nothing is stored; lays the stored fields over the initial ones when absent. */
  merge?: (stored: unknown, initial: S) => S;
  migrate?: (stored: unknown, storedVersion: number) => unknown;
  afterLoad?: (state: S) => void;
}

export function createStore<S extends object>(init: Init<S>): Store<S> {
  return create<S>()((set, get) => init(set, get));
}

export function createPersistedStore<S extends object>(options: PersistOptions<S>, init: Init<S>): PersistedStore<S> {
  const { key, version = 0, migrate, afterLoad } = options;
  const merge = options.merge ?? ((stored: unknown, initial: S) => ({ ...initial, ...(stored as object) }));
  const stored = options.stored ?? dataFields;
  const store = create<S>()(
    persist((set, get) => init(set, get), {
      name: key,
      version,
      storage: createJSONStorage(safeLocalStorage),
      partialize: stored as (state: S) => S,
      merge,
      ...(migrate ? { migrate: migrate as (stored: unknown, storedVersion: number) => S } : {}),
      ...(afterLoad ? { onRehydrateStorage: () => (state) => state && afterLoad(state) } : {}),
    }),
  );
  return Object.assign(store, { storageKey: key, rehydrate: () => void store.persist.rehydrate() });
}

function dataFields<S extends object>(state: S): Partial<S> {
  return Object.fromEntries(Object.entries(state).filter(([, value]) => typeof value !== "function")) as Partial<S>;
}

/** A full or forbidden storage must never stop the page: reads give nothing, writes are dropped. */
function safeLocalStorage() {
  return {
    getItem: (key: string) => attempt(() => localStorage.getItem(key)),
    setItem: (key: string, value: string) => void attempt(() => localStorage.setItem(key, value)),
    removeItem: (key: string) => void attempt(() => localStorage.removeItem(key)),
  };
}

function attempt<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    return null;
  }
}
