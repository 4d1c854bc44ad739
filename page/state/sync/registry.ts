import type { PersistedStore } from "../storage/create-store";

/**
 * Something of the user's that the server keeps a copy of. The sync knows no store by name: a store describes its copy
 * here, at the end of its own file, and may do so long after the sign-in.
 */
export interface ServerCopy<T> {
  /** The reserved workspace that holds the copy; also names the "not yet uploaded" mark. */
  name: string;
  read(): T;
  /** Puts a value from the server in place. */
  replace(value: T): void;
  /**
   * Calls back at each change; a copy of many parts says which part changed, and whether it can wait for the next
   * upload. Answers how to stop.
   */
  watch(changed: (part?: string, canWait?: boolean) => void): () => void;
  /** Null for a damaged copy: the local value then stays. */
  accept(copy: unknown): T | null;
  /** Local changes that never reached the server, laid into what the server has. */
  join(server: T, local: T, changedParts: readonly string[]): T;
  isEmpty(value: T): boolean;
  /** What of the value is sent; all of it when absent. */
  forUpload?(value: T): unknown;
  /** For a copy with a route of its own in place of a reserved workspace. `load` answers undefined when there is none. */
  route?: { load(): Promise<unknown>; save(value: unknown): Promise<unknown> };
  /** From the last change to the upload; 3000 ms when absent. */
  delayMs?: number;
}

// biome-ignore lint/suspicious/noExplicitAny: each copy is consistent in itself; the sync only passes values through
export type AnyCopy = ServerCopy<any>;
// biome-ignore lint/suspicious/noExplicitAny: the sync never looks into a store's state
export type AnyStore = PersistedStore<any>;

export function registerServerCopy<T>(copy: ServerCopy<T>): void {
  copies.add(copy);
}

/** For a store whose changes upload the bag of settings, and which is read again when the server's bag changed it. */
export function registerSettingsStore(store: AnyStore): void {
  settingsStores.add(store);
}

export const copies = watchedList<AnyCopy>();
export const settingsStores = watchedList<AnyStore>();

/** A list that tells its followers of entries that come later. */
function watchedList<T>() {
  const entries: T[] = [];
  const followers = new Set<(entry: T) => void>();
  return {
    entries: entries as readonly T[],
    add(entry: T): void {
      entries.push(entry);
      for (const follower of followers) follower(entry);
    },
    /** Calls back for every entry, present and future, until the answered function is called. */
    follow(follower: (entry: T) => void): () => void {
      followers.add(follower);
      for (const entry of [...entries]) follower(entry);
      return () => void followers.delete(follower);
    },
  };
}
