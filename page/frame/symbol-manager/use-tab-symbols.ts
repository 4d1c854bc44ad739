import { useEffect } from "react";
import { BrokerStore } from "../../state/accounts/broker-store";
import { loadSymbols, SymbolListsStore } from "../../state/accounts/symbols/symbol-lists";
import type { BrokerSymbol } from "../../state/types";
import { EMPTY_SYMBOLS } from "./symbol-manager";

export interface TabSymbols {
  symbols: readonly BrokerSymbol[];
  loading: boolean;
  error: string | null;
}

const LOADING: TabSymbols = { symbols: EMPTY_SYMBOLS, loading: true, error: null };

/**
 * Returns a function that returns the symbols for an account's tab. Choosing a tab loads its symbols again if they
 * couldn't be loaded before.
 */
export function useTabSymbols(selectedId: string | null): (connectionId: string) => TabSymbols {
  const activeId = BrokerStore((state) => state.activeBroker?.id);
  const symbols = BrokerStore((state) => state.symbols);
  const loading = BrokerStore((state) => state.symbolsLoading);
  const error = BrokerStore((state) => state.symbolsError);
  const lists = SymbolListsStore((state) => state.lists);
  useEffect(() => {
    if (selectedId !== null) void loadSymbols(selectedId);
  }, [selectedId]);
  return (id) => {
    if (id === activeId) return { symbols, loading, error };
    const list = lists.get(id);
    return list ? { ...list, loading: false } : LOADING;
  };
}
