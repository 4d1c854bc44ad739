import { create, type StoreApi, type UseBoundStore } from "zustand";
import { isRecord } from "../../../src/page-api/is-record";
import { holds, joinValues } from "./join";
import type { StoreKey } from "./kept";
import { parseJson, readText, writeText } from "./local-storage";
import { endStorageFull, tellStorageFull } from "./storage-full";

/**
 * A store of the page's state. Components read it with a selector (`useStore((s) => s.field)`), other code uses
 * `getState`, `setState` and `subscribe`. An updater that returns the current state object changes nothing.
 */
export type Store<S> = UseBoundStore<StoreApi<S>>;

export type PersistedStore<S> = Store<S> & {
  /** Loads the stored record again. Fields that are never stored keep their values. */
  rehydrate(): void;
  readonly storageKey: string;
  /** False if reading or writing failed. A missing entry then doesn't mean that the user deleted the entry. */
  isStored(): boolean;
  /** Writes the changes that `writeDelayMs` still delays. */
  flush(): void;
};

type Init<S> = (set: StoreApi<S>["setState"], get: StoreApi<S>["getState"]) => S;

export interface PersistOptions<S> {
  /** Must be unique: two stores with the same key would overwrite each other's records. */
  key: StoreKey;
  version?: number;
  /** Returns the fields to store. Default: all fields except functions. */
  stored?: (state: S) => Partial<S>;
  /** Builds the store's state when it is loaded. `stored` is undefined if nothing is stored. Default: `layOver`. */
  merge?: (stored: unknown, initial: S) => S;
  migrate?: (stored: unknown, storedVersion: number) => unknown;
  afterLoad?: (state: S) => void;
  /** Combines all changes within this time into one write, for a store that changes with every mouse move of a drag. */
  writeDelayMs?: number;
}

interface Loaded {
  reload(): void;
  rehydrate(): void;
  /** The string that the store would write in its initial state. */
  defaultText: string;
}

const persistedStores = new Map<string, Loaded>();
const delayedWrites = new Set<() => void>();
/** Writes that failed, usually because the storage is full. */
const failedWrites = new Set<() => void>();

/** Runs the delayed writes and retries the failed ones. Returns true if everything is stored now. */
export function flushPersistedStores(): boolean {
  for (const write of [...delayedWrites, ...failedWrites]) write();
  return failedWrites.size === 0;
}

/** Functions that bring a store up to date before its last write, for example with the current panel layout. */
const lateStorers = new Set<() => void>();

/**
 * Registers a function that is called each time the page is about to unload, so that it can bring a store up to date.
 */
export const storeBeforeEnd = (store: () => void): void => void lateStorers.add(store);

/** Writes all pending changes. Call when the page is about to unload. Returns true if everything is stored now. */
export function flushWrites(): boolean {
  for (const store of lateStorers) store();
  return flushPersistedStores();
}

export const defaultTextOf = (key: string): string | undefined => persistedStores.get(key)?.defaultText;

globalThis.window?.addEventListener("pagehide", flushWrites);
// Call all `pagehide` listeners at `beforeunload` already. During the real `pagehide`, changes no longer reach the main
// process, which stores them on the disk.
globalThis.window?.addEventListener("beforeunload", () => window.dispatchEvent(new Event("pagehide")));

/** Call after the storage was switched to another user. Every store loads that user's record, or its defaults. */
export function reloadPersistedStores(): void {
  for (const [key, { reload }] of persistedStores) attempt(key, reload);
}

/** Loads the stores with these keys again. Call after other code has changed their stored records. */
export function rehydrateStores(keys: readonly string[]): void {
  for (const key of keys) attempt(key, persistedStores.get(key)?.rehydrate);
}

/** Logs an error instead of throwing it, so that one unreadable record doesn't stop the whole page. */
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
  /** Set if this version can read only a part of the stored record. `read` is that part. */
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
    // Keep the parts of the stored record that this version can't read, such as fields that a later version added.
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
  // Subscribe before all other listeners, so that a change is already stored when they are called. Exception: with
  // `writeDelayMs`, the change is stored later.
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
  const flush = () => void (delayedWrites.has(write) && write());
  return Object.assign(store, { storageKey: key, rehydrate, isStored, flush });
}

/**
 * Returns the initial state with the stored fields on top. A stored value of another type than the initial one is
 * ignored, because views rely on the type. Functions are never replaced.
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
 * Returns the entries of one field of a stored state, each passed through `repair`. An entry for which `repair` returns
 * undefined is left out.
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

/**
 * Reads the stored record, and migrates its state if another version of the store wrote it. If the stored version
 * number is higher than `version`, the returned record keeps that number, so that the next write doesn't lower it.
 */
function readRecord(
  key: StoreKey,
  version: number,
  migrate: PersistOptions<never>["migrate"],
): StoredRecord | undefined {
  const text = readText(key);
  if (text === null) return undefined;
  const record = parseJson(text);
  if (!isRecord(record)) {
    // Move a damaged text to another key. Otherwise, the next write would destroy it, although it may be recoverable.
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
