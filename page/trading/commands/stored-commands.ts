import { createPersistedStore, repairEntries } from "../../state/storage/create-store";
import { USER_MARK_PREFIX } from "../../state/storage/user-keys";

interface StoredOptions<F> {
  /** Each user's own, unless they belong to the computer. */
  prefix?: string;
  /** Under which they are stored. */
  field?: F;
}

/**
 * Commands whose outcome isn't known yet, by their ids. Written before a command leaves, and stored: a page that is loaded
 * anew in the middle of an order must not take the next press for the first one.
 */
export function storedCommands<C extends object, F extends string = "commands">(
  name: string,
  repaired: (entry: unknown) => C | undefined,
  { prefix = USER_MARK_PREFIX, field = "commands" as F }: StoredOptions<F> = {},
) {
  type All = Readonly<Record<string, C>>;
  const stateOf = (all: All) => ({ [field]: all }) as Record<F, All>;
  const store = createPersistedStore(
    { key: prefix + name, isUrgent: true, merge: (stored) => stateOf(repairEntries(stored, field, repaired)) },
    () => stateOf({}),
  );
  const replace = (next: (all: All) => All): void => store.setState((state) => stateOf(next(state[field])));
  return {
    store,
    replace,
    get: (id: string): C | undefined => store.getState()[field][id],
    note: (id: string, command: C): void => replace((all) => ({ ...all, [id]: command })),
    change: (id: string, patch: Partial<C>): void =>
      replace((all) => (all[id] ? { ...all, [id]: { ...all[id], ...patch } } : all)),
    forget: (id: string): void =>
      replace((all) => Object.fromEntries(Object.entries(all).filter(([other]) => other !== id))),
  };
}
