import type { PersistedStore } from "../storage/create-store";
import type { ServerCopy } from "./registry";

interface ListCopyOptions<S, T> extends Pick<ServerCopy<T[]>, "name" | "route" | "delayMs"> {
  store: PersistedStore<S>;
  read(state: S): T[];
  replace(list: T[]): void;
  isValid(entry: unknown): entry is T;
  /** What makes two entries the same one. */
  idOf(entry: T): string;
  maxEntries?: number;
  /** Tells changes of the list apart from what the store notes otherwise; any new list when absent. */
  changeOf?(state: S): unknown;
}

/** The server copy of a store that holds one list. */
export function listCopy<S, T>(options: ListCopyOptions<S, T>): ServerCopy<T[]> {
  const { store, read, isValid, idOf, maxEntries = Number.POSITIVE_INFINITY, changeOf = read } = options;
  return {
    ...options,
    read: () => read(store.getState()),
    watch: (changed) =>
      store.subscribe((state, previous) => {
        if (changeOf(state) !== changeOf(previous)) changed();
      }),
    accept: (copy) => (Array.isArray(copy) ? copy.filter(isValid).slice(0, maxEntries) : null),
    isEmpty: (list) => list.length === 0,
    join: (server, local) => joinLists(server, local, idOf),
  };
}

/** The server's entries in their order, each as it is here when it is known here, then those that only we have. */
export function joinLists<T>(server: readonly T[], local: readonly T[], idOf: (entry: T) => string): T[] {
  const ours = new Map(local.map((entry) => [idOf(entry), entry]));
  const known = new Set(server.map(idOf));
  return [
    ...server.map((entry) => ours.get(idOf(entry)) ?? entry),
    ...local.filter((entry) => !known.has(idOf(entry))),
  ];
}
