import { useEffect, useRef, useState } from "react";
import { loadSymbols } from "../../state/accounts/broker-reads-symbols";
import { BrokerStore } from "../../state/accounts/broker-store";
import type { BrokerSymbol } from "../../state/types";
import { EMPTY_SYMBOLS } from "./symbol-manager";

export interface TabSymbols {
  symbols: readonly BrokerSymbol[];
  loading: boolean;
  error: string | null;
}

const LOADING: TabSymbols = { symbols: EMPTY_SYMBOLS, loading: true, error: null };
const NOTHING: TabSymbols = { symbols: EMPTY_SYMBOLS, loading: false, error: null };

/** The symbols of each connection's tab, for the life of the view: the active broker's are there already, the others
 *  are loaded when their tab is first chosen, and again when that failed. */
export function useTabSymbols(selectedId: string | null): (connectionId: string) => TabSymbols {
  const activeId = BrokerStore((state) => state.activeBroker?.id);
  const symbols = BrokerStore((state) => state.symbols);
  const loading = BrokerStore((state) => state.symbolsLoading);
  const error = BrokerStore((state) => state.symbolsError);
  const [lists, setLists] = useState<Record<string, TabSymbols>>({});
  const requested = useRef(new Set<string>());
  const mounted = useRef(false);
  useEffect(() => {
    mounted.current = true;
    return () => {
      mounted.current = false;
    };
  }, []);
  useEffect(() => {
    if (selectedId === null || selectedId === activeId || requested.current.has(selectedId)) return;
    requested.current.add(selectedId);
    const keep = (list: TabSymbols) => {
      if (!mounted.current) return;
      if (list.error) requested.current.delete(selectedId);
      setLists((known) => ({ ...known, [selectedId]: list }));
    };
    keep(LOADING);
    loadSymbols(selectedId).then(
      (result) => keep({ symbols: result.symbols, loading: false, error: result.error }),
      () => keep({ symbols: EMPTY_SYMBOLS, loading: false, error: "symbols_failed" }),
    );
  }, [selectedId, activeId]);
  return (id) => (id === activeId ? { symbols, loading, error } : (lists[id] ?? NOTHING));
}
