import type { PersistedStore } from "../storage/create-store";
import { joinLists } from "../storage/join";
import type { ServerCopy } from "../storage/server-copies";

interface ListCopyOptions<S, T> extends Pick<ServerCopy<T[]>, "name" | "route" | "delayMs" | "tooLarge"> {
  store: PersistedStore<S>;
  read(state: S): T[];
  replace(list: T[]): void;
  isValid(entry: unknown): entry is T;
  /** Returns the entry's id. Entries with the same id in the local list and in the server's copy are merged. */
  idOf(entry: T): string;
  /** Returns the version to keep of an entry that was changed here and on another computer. Default: `ours`. */
  choose?(ours: T, theirs: T): T;
  /** Returns a value that changes if, and only if, the list must be synced. Default: the list itself. */
  changeOf?(state: S): unknown;
}

/** Describes the server copy of a store that contains one list. */
export function listCopy<S, T>(options: ListCopyOptions<S, T>): ServerCopy<T[]> {
  const { store, read, isValid, idOf, choose, changeOf = read } = options;
  return {
    ...options,
    read: () => read(store.getState()),
    watch: (changed) =>
      store.subscribe((state, previous) => {
        if (changeOf(state) !== changeOf(previous)) changed();
      }),
    accept: (copy) => (Array.isArray(copy) ? copy.filter(isValid) : null),
    withUnknown: (list, copy) => (Array.isArray(copy) ? [...list, ...copy.filter((entry) => !isValid(entry))] : list),
    isEmpty: (list) => list.length === 0,
    isStored: store.isStored,
    join: (base, ours, theirs) => joinLists(base, ours, theirs, idOf, choose),
  };
}
