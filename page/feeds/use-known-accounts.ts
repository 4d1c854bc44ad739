import { useEffect, useMemo } from "react";
import { BrokerStore } from "../state/accounts/broker-store";
import { priceDigits } from "../state/accounts/symbols/price-digits";
import { usePlace } from "../state/workspace/panel-links";
import { BrokerSymbolListsStore, useBrokerSymbolLists } from "./chart-data/broker-symbol-lists-store";
import { type KnownAccounts, type PriceAccount, priceAccountOf } from "./price-account";

/**
 * Returns the current accounts and symbols. `place` is the id of a panel or of a group of linked panels. If it is
 * given, the accounts that the user chose there come first.
 */
export function knownAccounts(place?: string): KnownAccounts {
  const { connections, activeBroker: active, symbolNameSet: activeNames, bindings } = BrokerStore.getState();
  return { connections, active, activeNames, bindings, place, lists: BrokerSymbolListsStore.getState().lists };
}

/** Returns the known accounts and updates the component when they change. Also loads the accounts' symbol lists. */
export function useKnownAccounts(place?: string): KnownAccounts {
  const connections = BrokerStore((state) => state.connections);
  const active = BrokerStore((state) => state.activeBroker);
  const activeNames = BrokerStore((state) => state.symbolNameSet);
  const bindings = BrokerStore((state) => state.bindings);
  // Subscribe to the exchanges' pairs, so that this hook returns a new object when they have loaded. Callers pass the
  // object to `priceAccountOf`, whose result also depends on these pairs.
  const symbolsByConnection = BrokerStore((state) => state.symbolsByConnection);
  const lists = useBrokerSymbolLists();
  useEffect(() => BrokerSymbolListsStore.getState().load(connections), [connections]);
  return useMemo(
    () => knownAccounts(place),
    [place, connections, active, activeNames, bindings, symbolsByConnection, lists],
  );
}

/** Returns the account whose price the panel shows for the symbol. */
export function usePriceAccount(panelId: string, symbol: string): PriceAccount | null {
  const known = useKnownAccounts(usePlace(panelId));
  return useMemo(() => priceAccountOf(symbol, known), [symbol, known]);
}

/** Returns the number of decimals for the symbol's prices. It depends on the account that provides the prices. */
export const marketDigits = (
  symbol: string,
  price?: number | null,
  account: PriceAccount | null = priceAccountOf(symbol, knownAccounts()),
): number => priceDigits(account?.name ?? symbol, account?.connectionId ?? null, price ?? 0);
