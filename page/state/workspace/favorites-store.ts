import { storedNameOf } from "../accounts/symbols/instrument";
import { createPersistedStore, layOver } from "../storage/create-store";
import { registerServerCopy } from "../storage/server-copies";
import { listCopy } from "../sync/list-copy";

export const FAVORITES_WORKSPACE = "__favorites";
export const FAVORITE_SYMBOL_PATTERN = /^[A-Za-z0-9._/-]{1,32}$/;
export const DEFAULT_FAVORITES: readonly string[] = ["XAUUSD", "EURUSD", "BTCUSD", "US30", "USOIL"];

interface FavoritesState {
  /**
   * In the order that the user has chosen, with new favourites at the end. Names that differ only in upper and lower
   * case count as the same.
   */
  symbols: string[];
  add(name: string): void;
  remove(name: string): void;
  toggle(name: string): void;
  /** Moves a favourite in front of the favourite `before`. Null moves it to the end. */
  move(name: string, before: string | null): void;
}

export const FavoritesStore = createPersistedStore<FavoritesState>(
  {
    key: "brantel-favorites-v1",
    stored: ({ symbols }) => ({ symbols }),
    merge: (stored, initial) => {
      const state = layOver(stored, initial);
      return { ...state, symbols: state.symbols.filter((name) => typeof name === "string") };
    },
  },
  (set) => ({
    symbols: [...DEFAULT_FAVORITES],
    add: (name) =>
      set((state) => {
        const symbol = usable(name);
        return symbol && !state.symbols.some(sameAs(symbol)) ? { symbols: [...state.symbols, symbol] } : state;
      }),
    remove: (name) => set(({ symbols }) => ({ symbols: without(symbols, name) })),
    toggle: (name) =>
      set((state) => {
        const symbol = usable(name);
        if (!symbol) return state;
        const others = without(state.symbols, symbol);
        return { symbols: others.length < state.symbols.length ? others : [...others, symbol] };
      }),
    move: (name, before) =>
      set((state) => {
        const others = without(state.symbols, name);
        if (others.length === state.symbols.length || name === before) return state;
        const at = before === null ? -1 : others.findIndex(sameAs(before));
        return { symbols: others.toSpliced(at < 0 ? others.length : at, 0, name) };
      }),
  }),
);

registerServerCopy(
  listCopy({
    name: FAVORITES_WORKSPACE,
    store: FavoritesStore,
    read: (state) => state.symbols,
    replace: (symbols) => FavoritesStore.setState({ symbols }),
    isValid: (name): name is string => typeof name === "string" && FAVORITE_SYMBOL_PATTERN.test(name),
    idOf: (name) => name.toUpperCase(),
  }),
);

function usable(name: string): string | null {
  const symbol = storedNameOf(name.trim());
  return FAVORITE_SYMBOL_PATTERN.test(symbol) ? symbol : null;
}

function sameAs(name: string): (other: string) => boolean {
  const upper = name.toUpperCase();
  return (other) => other.toUpperCase() === upper;
}

function without(symbols: string[], name: string): string[] {
  const same = sameAs(name);
  return symbols.filter((symbol) => !same(symbol));
}
