import { create, type StoreApi, type UseBoundStore } from "zustand";
import { isRecord } from "../../../src/page-api/is-record";
import { holds, joinValues } from "./join";
import type { StoreKey } from "./kept";
import { parseJson, readText, writeText } from "./local-storage";
import { endStorageFull, tellStorageFull } from "./storage-full";

/**
 * A store of the page. Read it in a view with a selector (`useStore((s) => s.field)`), elsewhere with
 * `getState`, `setState` and `subscribe`. An updater that answers the current record itself changes nothing.
 */
export type Store<S> = UseBoundStore<StoreApi<S>>;

export type PersistedStore<S> = Store<S> & {
  /** Reads the stored record again, as at load. What is never stored stays as it is. */
  rehydrate(): void;
  readonly storageKey: string;
  /** False when the last change found no room, or what lies there can't be read: what the store lacks is no deletion. */
  isStored(): boolean;
};

type Init<S> = (set: StoreApi<S>["setState"], get: StoreApi<S>["getState"]) => S;

export interface PersistOptions<S> {
  /** One for each store, ending in a version suffix. */
  key: StoreKey;
  version?: number;
  /** The fields to keep; all data fields when absent. */
  stored?: (state: S) => Partial<S>;
  /** Builds the state at every load, also when nothing is stored; `layOver` when absent. */
  merge?: (stored: unknown, initial: S) => S;
  migrate?: (stored: unknown, storedVersion: number) => unknown;
  afterLoad?: (state: S) => void;
  /** For a store that a drag changes at every move: one write for all changes within this time. */
  writeDelayMs?: number;
}

interface Loaded {
  reload(): void;
  rehydrate(): void;
  /** What a store that never changed would have stored. */
  defaultText: string;
}

const persistedStores = new Map<string, Loaded>();
const delayedWrites = new Set<() => void>();
/** They found no room. */
const failedWrites = new Set<() => void>();

/** Writes what waits, and tries again what found no room. Answers whether everything is stored now. */
export function flushPersistedStores(): boolean {
  for (const write of [...delayedWrites, ...failedWrites]) write();
  return failedWrites.size === 0;
}

/** What is stored some time after it has changed, such as where the panels stand. */
const lateStorers = new Set<() => void>();

/** `store` is called before the page may end. */
export const storeBeforeEnd = (store: () => void): void => void lateStorers.add(store);

/** Writes everything that is held back, for when the page may end. Answers whether all of it is stored now. */
export function flushWrites(): boolean {
  for (const store of lateStorers) store();
  return flushPersistedStores();
}

export const defaultTextOf = (key: string): string | undefined => persistedStores.get(key)?.defaultText;

globalThis.window?.addEventListener("pagehide", flushWrites);
// The host hands the next page what it has by then, and a page that is gone reaches it no more.
globalThis.window?.addEventListener("beforeunload", () => window.dispatchEvent(new Event("pagehide")));

/** After the storage was handed to another user: every store takes what is there now, or its defaults. */
export function reloadPersistedStores(): void {
  for (const [key, { reload }] of persistedStores) attempt(key, reload);
}

/** After these keys were written from outside. Other keys belong to no store that was loaded yet. */
export function rehydrateStores(keys: readonly string[]): void {
  for (const key of keys) attempt(key, persistedStores.get(key)?.rehydrate);
}

/** What one store can't read must not keep the whole page from going on. */
function attempt(key: string, load: (() => void) | undefined): boolean {
  try {
    load?.();
    return true;
  } catch (error) {
    console.error(`[store] ${key} could not be read:`, error);
    return false;
  }
}

export function createStore<S extends object>(init: Init<S>): Store<S> {
  return create<S>()((set, get) => init(set, get));
}

export function createPersistedStore<S extends object>(options: PersistOptions<S>, init: Init<S>): PersistedStore<S> {
  const { key, version = 0, merge = layOver, stored = dataFields, afterLoad, writeDelayMs } = options;
  const store = createStore(init);
  const initial = store.getState();
  let kept: Partial<S> = {};
  /** What lies in the storage, while this version reads less than that, and what it reads of it. */
  let unread: { record: StoredRecord; read: Partial<S> } | undefined;
  let canRead = true;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const forgetWrites = () => {
    clearTimeout(timer);
    delayedWrites.delete(write);
    failedWrites.delete(write);
  };
  const write = () => {
    const wasFull = failedWrites.size > 0;
    forgetWrites();
    // Whatever a later version has added stays, and so does what can't be read for another reason.
    const record = unread
      ? { ...unread.record, state: joinValues(unread.read, kept, unread.record.state) }
      : { state: kept, version };
    if (!writeText(key, JSON.stringify(record))) failedWrites.add(write);
    else if (unread) unread = { record, read: kept };
    const isFull = failedWrites.size > 0;
    if (isFull !== wasFull) (isFull ? tellStorageFull : endStorageFull)();
  };
  const load = (unstored: Partial<S>) => {
    forgetWrites();
    const record = readRecord(key, version, options.migrate);
    let loaded = initial;
    canRead = attempt(key, () => {
      loaded = merge(record?.state, initial);
    });
    kept = stored(loaded);
    unread = record && !holds(kept, record.state) ? { record, read: kept } : undefined;
    store.setState({ ...loaded, ...unstored }, true);
    afterLoad?.(store.getState());
  };
  // Subscribed first: whoever hears of a change finds it in the storage already, unless the store delays its writes.
  store.subscribe((state) => {
    const fields = stored(state);
    if (sameFields(fields, kept)) return;
    kept = fields;
    if (!writeDelayMs) write();
    else if (!delayedWrites.has(write)) {
      delayedWrites.add(write);
      timer = setTimeout(write, writeDelayMs);
    }
  });
  load({});
  const rehydrate = () => load(without(store.getState(), stored(store.getState())));
  const defaultText = JSON.stringify({ state: stored(initial), version });
  persistedStores.set(key, { reload: () => load({}), rehydrate, defaultText });
  const isStored = () => canRead && !failedWrites.has(write) && readText(key) !== null;
  return Object.assign(store, { storageKey: key, rehydrate, isStored });
}

/**
 * The stored fields over the initial ones. A field keeps its default when the stored value is of another kind, since views
 * rely on it; actions can't be replaced from outside.
 */
export function layOver<S extends object>(stored: unknown, initial: S): S {
  if (!isRecord(stored)) return { ...initial };
  const usable = Object.entries(stored).filter(([name, value]) => {
    const fallback = Object.hasOwn(initial, name) ? initial[name as keyof S] : undefined;
    if (typeof fallback === "function") return false;
    if (fallback === undefined) return true;
    if (fallback === null) return value === null || typeof value !== "object";
    if (Array.isArray(fallback)) return Array.isArray(value);
    return isRecord(fallback) ? isRecord(value) : typeof value === typeof fallback;
  });
  return { ...initial, ...Object.fromEntries(usable) };
}

/**
 * The stored records by id in one field of a stored state, each entry as `repair` answers it; those it answers nothing
 * for are left out.
 */
export function repairEntries<T>(
  stored: unknown,
  field: string,
  repair: (entry: unknown) => T | undefined,
): Record<string, T> {
  const entries = isRecord(stored) && isRecord(stored[field]) ? Object.entries(stored[field]) : [];
  return Object.fromEntries(
    entries.flatMap(([id, entry]) => {
      const repaired = repair(entry);
      return repaired === undefined ? [] : [[id, repaired]];
    }),
  );
}

interface StoredRecord {
  state: unknown;
  version: number;
}

/** In the form of this version, or of a later one. */
function readRecord(
  key: StoreKey,
  version: number,
  migrate: PersistOptions<never>["migrate"],
): StoredRecord | undefined {
  const text = readText(key);
  if (text === null) return undefined;
  const record = parseJson(text);
  if (!isRecord(record)) {
    // Damaged. The next change must not take the place of what somebody may still make out.
    if (writeText(`terminal.user-mark.unread.${key}`, text)) writeText(key, null);
    return undefined;
  }
  const { state, version: storedVersion = 0 } = record;
  return {
    state: migrate && storedVersion !== version ? migrate(state, Number(storedVersion)) : state,
    version: Math.max(version, Number(storedVersion) || 0),
  };
}

function dataFields<S extends object>(state: S): Partial<S> {
  return Object.fromEntries(Object.entries(state).filter(([, value]) => typeof value !== "function")) as Partial<S>;
}

function without<S extends object>(state: S, fields: Partial<S>): Partial<S> {
  return Object.fromEntries(Object.entries(state).filter(([name]) => !Object.hasOwn(fields, name))) as Partial<S>;
}

function sameFields(a: object, b: object): boolean {
  const names = Object.keys(a) as (keyof typeof a)[];
  return names.length === Object.keys(b).length && names.every((name) => Object.is(a[name], b[name]));
}
