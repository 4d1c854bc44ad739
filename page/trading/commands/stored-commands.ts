import { createPersistedStore, repairEntries } from "../../state/storage/create-store";
import { USER_MARK_PREFIX } from "../../state/storage/user-keys";

/**
 * Commands whose outcome isn't known yet, by their ids. Written before a command leaves, and stored: a page that is loaded
 * anew in the middle of an order must not take the next press for the first one.
 */
export function storedCommands<C extends object>(
  name: string,
  repaired: (entry: unknown) => C | undefined,
  /** Each user's own, unless they belong to the computer. */
  prefix = USER_MARK_PREFIX,
) {
  const store = createPersistedStore<{ commands: Readonly<Record<string, C>> }>(
    {
      key: prefix + name,
      merge: (stored, initial) => ({ ...initial, commands: repairEntries(stored, "commands", repaired) }),
    },
    () => ({ commands: {} }),
  );
  const replace = (next: (all: Readonly<Record<string, C>>) => Readonly<Record<string, C>>): void =>
    store.setState(({ commands }) => ({ commands: next(commands) }));
  return {
    store,
    replace,
    get: (id: string): C | undefined => store.getState().commands[id],
    note: (id: string, command: C): void => replace((all) => ({ ...all, [id]: command })),
    change: (id: string, patch: Partial<C>): void =>
      replace((all) => (all[id] ? { ...all, [id]: { ...all[id], ...patch } } : all)),
    forget: (id: string): void =>
      replace((all) => Object.fromEntries(Object.entries(all).filter(([other]) => other !== id))),
  };
}
