import { createPersistedStore, repairEntries } from "../../state/storage/create-store";
import type { StoreKey } from "../../state/storage/kept";

/**
 * Creates a store for commands whose outcome isn't known yet. Add every command before it is sent: if the page is
 * reloaded before the answer arrives, the command must still be known.
 *
 * If `writeDelayMs` is set, all changes within this time are written together. In this case, also call `store.flush`
 * before a command is sent, because the command isn't written yet.
 */
export function storedCommands<C extends object, F extends string = "commands">(
  key: StoreKey,
  repaired: (entry: unknown) => C | undefined,
  field = "commands" as F,
  writeDelayMs = 0,
) {
  type All = Readonly<Record<string, C>>;
  const stateOf = (all: All) => ({ [field]: all }) as Record<F, All>;
  const merge = (stored: unknown) => stateOf(repairEntries(stored, field, repaired));
  const store = createPersistedStore({ key, merge, writeDelayMs }, () => stateOf({}));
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
