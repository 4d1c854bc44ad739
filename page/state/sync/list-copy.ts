import type { PersistedStore } from "../storage/create-store";
import { joinLists } from "../storage/join";
import type { ServerCopy } from "../storage/server-copies";

interface ListCopyOptions<S, T> extends Pick<ServerCopy<T[]>, "name" | "route" | "delayMs" | "tooLarge"> {
  store: PersistedStore<S>;
  read(state: S): T[];
  replace(list: T[]): void;
  isValid(entry: unknown): entry is T;
  /** What makes two entries the same one. */
  idOf(entry: T): string;
  /** Which one stays of an entry that was changed here and on another computer; ours when absent. */
  choose?(ours: T, theirs: T): T;
  /** Tells changes of the list apart from what the store notes otherwise; any new list when absent. */
  changeOf?(state: S): unknown;
}

/** The server copy of a store that holds one list. */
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
